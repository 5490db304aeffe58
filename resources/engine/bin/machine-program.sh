# Runs the machine's own $program in place of the wrapper that sources this. What its user works with may be older and
# comes first on the PATH, so it counts only where the system has none. Wrappers, of this engine or of any other tool, are
# scripts, and are passed over. The program keeps the wrapper's name: that is how the engine's processes are told from
# others, and how Python finds a virtual environment that was made with it.
IFS=: read -ra folders <<<"/usr/bin:/bin:$PATH:/usr/local/bin"
for folder in "${folders[@]}"; do
    candidate=$folder/$program
    if [[ -f $candidate && -x $candidate ]] && LC_ALL=C read -rN4 magic 2>/dev/null <"$candidate" && [[ $magic == $'\x7fELF' ]]; then
        exec -a "${name-$0}" "$candidate" "$@"
    fi
done
echo "$program is not installed on this machine" >&2
exit 127
