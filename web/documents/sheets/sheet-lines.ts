/** The positions of a sheet's rows or columns, most of which have the same size. */
export class SheetLines {
  private readonly edges: Float64Array;

  constructor(
    readonly count: number,
    usual: number,
    sizes: readonly (readonly [index: number, size: number])[],
  ) {
    const others = new Map(sizes);
    this.edges = new Float64Array(count + 1);
    for (let index = 0; index < count; index += 1) {
      this.edges[index + 1] = this.start(index) + (others.get(index) ?? usual);
    }
  }

  start(index: number): number {
    return this.edges[Math.min(index, this.count)] ?? 0;
  }

  end(index: number): number {
    return this.start(index + 1);
  }

  /** Returns the line at a position, or the last one if the position is beyond it. */
  at(place: number): number {
    let low = 0;
    let high = Math.max(0, this.count - 1);
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.end(middle) > place) high = middle;
      else low = middle + 1;
    }
    return low;
  }
}
