/** A chart from an Office file, with everything that is drawn of it. */
export interface Chart {
  readonly title: string;
  readonly legend: 'l' | 'r' | 't' | 'b' | undefined;
  readonly plots: readonly Plot[];
  readonly categoryTitle: string;
  /** The size of its letters relative to the usual one. */
  readonly scale: number;
  /** Whether it hides what lies below it. */
  readonly isOpaque?: boolean;
  /** Whether its file says that everything below it can be seen. */
  readonly isClear?: boolean;
  /** Whether names that its file hides would cover what lies below it. */
  readonly hidesNames?: boolean;
}

export interface Plot {
  readonly kind: 'bar' | 'line' | 'area' | 'scatter' | 'pie';
  readonly series: readonly ChartSeries[];
  readonly axis: ValueAxis;
  /** The lower axis of scattered points. */
  readonly placeAxis?: ValueAxis | undefined;
  /** Whether bars run from left to right. */
  readonly isHorizontal: boolean;
  readonly stacking: 'none' | 'stacked' | 'percent';
  /** The size of a ring's hole, as a share of its radius. */
  readonly hole: number;
  /** Where the first slice begins, as a share of a full turn. Texts that somebody has put on slices rely on it. */
  readonly turn?: number;
}

export interface ValueAxis {
  readonly isRight: boolean;
  readonly title: string;
  readonly minimum: number | undefined;
  readonly maximum: number | undefined;
  /** How far its numbers are apart, if the file says so. */
  readonly step?: number | undefined;
  readonly hasGrid: boolean;
  readonly isHidden: boolean;
  /** Whether its numbers grow downwards, or to the left. */
  readonly isReversed?: boolean;
  /** The base of its powers, if the axis is logarithmic. */
  readonly base?: number | undefined;
  format(value: number): string;
}

export interface ChartSeries {
  readonly name: string;
  readonly color: string;
  /** The colours of the points that have their own. */
  readonly pointColors: ReadonlyMap<number, string>;
  readonly categories: readonly string[];
  readonly values: readonly (number | undefined)[];
  /** The points without a value at which a line is interrupted. */
  readonly gaps: ReadonlySet<number>;
  /** The horizontal positions of scattered points. */
  readonly places: readonly (number | undefined)[];
  /** How large its bubbles are, relative to the plot. */
  readonly sizes?: readonly number[];
  readonly hasLine: boolean;
  readonly hasMarks: boolean;
  /** What stands beside each point. */
  readonly labels: readonly string[];
  format(value: number): string;
}
