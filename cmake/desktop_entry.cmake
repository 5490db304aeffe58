# What the desktop shows of quill: the icon of its windows, also before it is installed, and its entry among the programs.
file(GLOB icons RELATIVE ${CMAKE_SOURCE_DIR} resources/icons/*.png resources/icons/tray/*.svg)
foreach(icon ${icons})
    configure_file(${icon} ${CMAKE_BINARY_DIR}/${icon} COPYONLY)
endforeach()

install(FILES resources/quill.desktop DESTINATION share/applications)
foreach(size 16x16 32x32 128x128)
    install(FILES resources/icons/${size}.png DESTINATION share/icons/hicolor/${size}/apps RENAME quill.png)
endforeach()
install(FILES resources/icons/128x128@2x.png DESTINATION share/icons/hicolor/256x256/apps RENAME quill.png)
