/** The texts of many items in one string, which is smaller than all of them and searched many times as fast. */
export class TextIndex<Item> {
  private readonly items: readonly Item[];
  private readonly text: string;
  /** Where each item's text ends. */
  private readonly ends: Uint32Array;

  constructor(items: readonly Item[], textOf: (item: Item) => string) {
    const texts = items.map(textOf);
    let length = 0;
    this.items = items;
    this.text = texts.join('');
    this.ends = Uint32Array.from(texts, (text) => {
      length += text.length;
      return length;
    });
  }

  /** The items whose text contains `part`, in their order. */
  find(part: string): Item[] {
    const found: Item[] = [];
    let match = this.text.indexOf(part);
    for (let place = 0; match >= 0 && place < this.ends.length; place++) {
      const end = this.ends[place] ?? 0;
      if (match >= end) continue;
      // A match that runs on into the next item's text is none.
      if (match + part.length <= end) found.push(this.items[place] as Item);
      match = this.text.indexOf(part, end);
    }
    return found;
  }
}
