# What `make package` makes of all that install() names.
set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGING_INSTALL_PREFIX /usr)
set(CPACK_STRIP_FILES ON)
set(CPACK_PACKAGE_VENDOR Wayfarer)
set(CPACK_PACKAGE_CONTACT Wayfarer)
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "A personal AI agent on your computer")
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_PACKAGE_SECTION net)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
# The programs that quill and its engine start, what encodes its films, and what pages need to record and to play. The last
# one tells the desktop which links are ours.
set(CPACK_DEBIAN_PACKAGE_DEPENDS "bubblewrap, xdg-dbus-proxy, python3, python3-venv, nodejs, tmux, openssh-client, libglib2.0-bin, gstreamer1.0-plugins-ugly, gstreamer1.0-plugins-bad, desktop-file-utils")
# The last ones give the agent its pictures of the screen, and take those out of a film.
set(CPACK_DEBIAN_PACKAGE_RECOMMENDS "fonts-dejavu-core, fonts-noto-color-emoji, fonts-symbola, imagemagick, python3-gi, gir1.2-gstreamer-1.0, gstreamer1.0-pipewire, x11-xserver-utils, ffmpeg")
include(CPack)
