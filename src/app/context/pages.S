// The packed web pages, taken into the program by the assembler: no compiler has to read a hundred megabytes of source.
    .section .rodata
    .balign 64
    .global quill_pages
quill_pages:
    .incbin "pages.pack"
    .global quill_pages_end
quill_pages_end:
    .section .note.GNU-stack, "", %progbits
