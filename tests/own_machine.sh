#!/usr/bin/env bash
# own_machine.sh NAMES COMMAND …: runs the command on a machine without a network that has the servers NAMES itself,
# such as "hs.example two.example". Everybody there trusts the certificate in the folder $MACHINE, whose key lies there,
# too:
#
#     tests/own_machine.sh hs.example bash -c '
#         tests/cloud/server.py "$MACHINE" --port 443 --https; curl https://hs.example'
#
# Without a command it only tells, by its exit code, whether there can be one: in many a container there can't.
set -euo pipefail

if (($# == 0)); then
    [[ $(LC_ALL=C bwrap --unshare-net --dev-bind / / true 2>&1) != *namespace*@(not permitted|does not|exceeded)* ]]
    exit
fi

names=$1
shift
machine=$(mktemp -d)
trap 'rm -r "$machine"' EXIT
openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -subj /CN=quill \
    -addext "subjectAltName=DNS:${names// /,DNS:}" -keyout "$machine/key.pem" -out "$machine/certificate.pem" 2>/dev/null
roots=/etc/ssl/certs/ca-certificates.crt
cat "$roots" "$machine/certificate.pem" >"$machine/roots"
{ cat /etc/hosts && echo "127.0.0.1 $names"; } >"$machine/hosts"
# The web view looks for no server on a machine that has only loopback addresses.
bwrap --unshare-net --cap-add CAP_NET_BIND_SERVICE --cap-add CAP_NET_ADMIN --dev-bind / / \
    --ro-bind "$machine/hosts" /etc/hosts --ro-bind "$machine/roots" "$roots" --setenv MACHINE "$machine" \
    bash -c 'ip address add 10.0.0.1 dev lo && exec "$@"' "$0" "$@"
