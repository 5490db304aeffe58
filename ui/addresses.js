// Finds web addresses in a terminal, for clicks. What comes through tmux has rows but no lines: an address that
// fills its row goes on in the next.

const address = /https?:\/\/[^\s"'<>│]*[^\s"'<>│.,:;!?)\]}]/g;
const otherHalf = "\0"; // of a wide character

export class AddressFinder {
  #terminal;
  #activate;
  #hint;

  // `activate` gets the click and the address.
  constructor(terminal, activate, hint) {
    this.#terminal = terminal;
    this.#activate = activate;
    this.#hint = hint;
  }

  // The terminal counts rows and columns from 1 here, but from 0 in its buffer.
  provideLinks(row, report) {
    let top = row - 1;
    const rows = [this.#read(top)];
    const goesOn = (upper, lower) => /\S$/.test(upper) && /^\S/.test(lower);
    while (goesOn(this.#read(top - 1), rows[0])) rows.unshift(this.#read(--top));
    while (goesOn(rows.at(-1), this.#read(top + rows.length))) rows.push(this.#read(top + rows.length));

    const { cols, element } = this.#terminal;
    const place = (index) => ({ x: (index % cols) + 1, y: top + Math.floor(index / cols) + 1 });
    const links = [...rows.join("").matchAll(address)].map(({ 0: text, index }) => ({
      text: text.replaceAll(otherHalf, ""),
      range: { start: place(index), end: place(index + text.length - 1) },
      activate: this.#activate,
      hover: () => (element.title = this.#hint),
      leave: () => element.removeAttribute("title"),
    }));
    report(links);
  }

  // One character for each column.
  #read(row) {
    const line = this.#terminal.buffer.active.getLine(row);
    const read = (_, column) => {
      const cell = line.getCell(column);
      return cell.getWidth() === 0 ? otherHalf : cell.getChars()[0] || " ";
    };
    return Array.from({ length: line?.length ?? 0 }, read).join("");
  }
}
