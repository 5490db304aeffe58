# Packs the pages of QUILL_UI_DIR into the program.
