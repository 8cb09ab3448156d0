/*
 * Works out the text of each point's label from the settings of its series and those of the point
 * itself. All possible parts are prepared first. A text written by hand then has its fields filled
 * from them, and otherwise the flags choose which parts are joined. The result has one entry per
 * value, empty where nothing is shown, so indexes stay aligned.
 */
import { childOf, childrenOf, isOn, settingOf } from '../office/office-xml.ts';

/** What is known of a series before its labels are read. */
interface LabelledSeries {
  readonly name: string;
  readonly categories: readonly string[];
  /**
   * Already divided by the unit of the axis: 5000 arrives as 5 on an axis in thousands. Shares
   * stay the same.
   */
  readonly values: readonly (number | undefined)[];
}

type Format = (value: number) => string;

/** Returns the text that stands beside each point of a series, if any. */
export function readLabels(
  settings: Element | undefined,
  { name, categories, values }: LabelledSeries,
  format: Format,
  formatter: (code: string) => Format,
): string[] {
  // Adds absolute values, as the slices of a pie do, so that percentages match what is drawn.
  const total = values.reduce<number>((sum, value) => sum + Math.abs(value ?? 0), 0);
  const single = new Map(childrenOf(settings, 'dLbl').map((label) => [Number(settingOf(label, 'idx')), label]));
  const [cells] = settings?.parentElement?.getElementsByTagNameNS('*', 'dlblRangeCache') ?? [];
  const range = new Map(
    Array.from(cells?.getElementsByTagNameNS('*', 'pt') ?? [], (point) => [
      Number(point.getAttribute('idx')),
      point.textContent?.trim(),
    ]),
  );
  return values.map((value, index) => {
    const own = single.get(index);
    if (value === undefined || isOn(childOf(own ?? settings, 'delete'))) return '';
    // Falls back part by part, so a point that only sets its own format keeps the flags of the
    // series.
    const setting = (part: string) => childOf(own, part) ?? childOf(settings, part);
    const written = setting('numFmt')?.getAttribute('formatCode') ?? 'General';
    // Stays 0 if all values are 0, instead of dividing by it.
    const share = total && Math.abs(value) / total;
    const isShown = (flag: string) => isOn(setting(flag));
    // Beside a share, the format is that of the share.
    const isUsual = written === 'General' || (written.includes('%') && isShown('showPercent'));
    // The keys are the types of fields in texts written by hand. With the format 0% and
    // showPercent, 30 of 120 gives a PERCENTAGE of 25%, while VALUE is written in the usual
    // format.
    const texts: Readonly<Record<string, string>> = {
      SERIESNAME: name,
      CATEGORYNAME: categories[index] ?? '',
      VALUE: isUsual ? format(value) : formatter(written)(value),
      CELLRANGE: range.get(index) ?? '',
      CELLREF: own?.getElementsByTagNameNS('*', 'dlblFieldTableCache')[0]?.textContent ?? '',
      PERCENTAGE: written.includes('%') ? formatter(written)(share) : `${Math.round(share * 100)}%`,
    };
    const lines = [...(childOf(own, 'tx')?.getElementsByTagNameNS('*', 'p') ?? [])];
    if (lines.length > 0) {
      // A label written by hand may contain fields, which only programs fill in.
      const letters = lines.map((line) =>
        Array.from(
          line.getElementsByTagNameNS('*', 't'),
          ({ parentElement, textContent }) => texts[parentElement?.getAttribute('type') ?? ''] ?? textContent,
        ).join(''),
      );
      return letters.join(' ');
    }
    const shown = {
      showSerName: 'SERIESNAME',
      showCatName: 'CATEGORYNAME',
      showVal: 'VALUE',
      showPercent: 'PERCENTAGE',
    };
    // The parts follow the order above. Empty ones are dropped, so that no separator is left over.
    return Object.entries(shown)
      .flatMap(([flag, text]) => (isShown(flag) ? texts[text] || [] : []))
      .join(setting('separator')?.textContent?.replace('\n', ' ') ?? ', ');
  });
}
