/*
 * Opens the workbook part of an xlsx package and hands out a reader for each sheet. open() loads
 * the common parts together and turns them into one set of texts, formats and sizes, which is
 * passed to each SheetReader. sheetAt() then unpacks a sheet on first use and keeps the promise.
 * Parts that the package lacks count as empty text, but a sheet without its closing tag is an
 * error.
 */
import { cellFormatsOf } from '../office/number-formats.ts';
import { damaged, type OfficeArchive } from '../office/office-archive.ts';
import { attributeOf, isOn, plainXml, tagsOf } from '../office/xml-text.ts';
import { fontsOf, type MeasureText, type WorkbookFonts } from './sheet-heights.ts';
import { SharedTexts, SheetReader, type WorkbookParts } from './sheet-reader.ts';

export interface SheetName {
  readonly name: string;
  readonly isHidden: boolean;
  /** The path in the package. */
  readonly path: string;
}

/** Reads a workbook. Its sheets are unpacked when they are needed. */
export class WorkbookReader {
  private readonly opened = new Map<number, Promise<SheetReader>>();

  private constructor(
    private readonly archive: OfficeArchive,
    private readonly parts: WorkbookParts,
    readonly fonts: WorkbookFonts,
    readonly sheets: readonly SheetName[],
  ) {}

  static async open(archive: OfficeArchive, widthOf: MeasureText): Promise<WorkbookReader> {
    const [xml, relations, texts, styles] = await Promise.all([
      textOf(archive, 'xl/workbook.xml'),
      textOf(archive, 'xl/_rels/workbook.xml.rels'),
      textOf(archive, 'xl/sharedStrings.xml'),
      textOf(archive, 'xl/styles.xml'),
    ]);
    const targets = new Map(
      tagsOf(relations, 'Relationship').map((tag) => [attributeOf(tag, 'Id'), attributeOf(tag, 'Target') ?? '']),
    );
    const sheets = tagsOf(xml, 'sheet').map((tag) => {
      // The prefix before the colon is up to the file, so any is taken. sheetId has no colon and
      // doesn't match.
      const id = /\s\w+:id=["']([^"']*)["']/.exec(tag)?.[1];
      const target = targets.get(id) ?? '';
      return {
        // Old macros are listed as sheets, but nowhere else.
        path: id === '' ? '' : target.startsWith('/') ? target.slice(1) : `xl/${target}`,
        name: attributeOf(tag, 'name') ?? '',
        isHidden: (attributeOf(tag, 'state') ?? 'visible') !== 'visible',
      };
    });
    const hasLateDates = isOn(tagsOf(xml, 'workbookPr')[0] ?? '', 'date1904');
    const fonts = fontsOf(styles);
    // A measured width that rounds to 0 or is NaN becomes 7, so digitWidth is never 0.
    const parts = {
      texts: new SharedTexts(texts),
      formats: cellFormatsOf(styles, hasLateDates),
      hasLateDates,
      hasOpenResults: isOn(tagsOf(xml, 'calcPr')[0] ?? '', 'fullCalcOnLoad'),
      digitWidth: Math.round(widthOf('0', fonts.usual)) || 7,
      lineHeight: fonts.usualHeight,
    };
    return new WorkbookReader(archive, parts, fonts, sheets);
  }

  get hasLateDates(): boolean {
    return this.parts.hasLateDates;
  }

  async sheetAt(index: number): Promise<SheetReader> {
    const sheet = this.sheets[index];
    // Charts may refer to a sheet that no longer exists.
    if (!sheet?.path) return new SheetReader('', this.parts);
    // The promise is kept, not its result, so that overlapping calls share one read. A failed read
    // is kept too.
    const reading = this.opened.get(index) ?? this.read(sheet.path);
    this.opened.set(index, reading);
    return reading;
  }

  /** Returns the sheet with this name. */
  sheetNamed(name: string): Promise<SheetReader> {
    // An unknown name gives the index -1, for which sheetAt() returns an empty sheet.
    return this.sheetAt(this.sheets.findIndex((sheet) => sheet.name === name));
  }

  private async read(path: string): Promise<SheetReader> {
    const xml = await textOf(this.archive, path);
    // A sheet that breaks off must not be taken for a whole one.
    const isWhole = /^<\/(?:\w+:)?\w+sheet\s*>/.test(xml.slice(xml.lastIndexOf('</')));
    // A last closing tag of worksheet or x:chartsheet passes. One of sheetData doesn't, nor does
    // the empty text of an absent part.
    if (!isWhole) throw damaged();
    return new SheetReader(xml, this.parts, await this.tablesOf(path));
  }

  /**
   * Joins the XML of the tables that the sheet's relations name. For xl/worksheets/sheet1.xml
   * these are in xl/worksheets/_rels/sheet1.xml.rels, and the target ../tables/table1.xml is read
   * from xl/tables/table1.xml. Without relations the result is empty.
   */
  private async tablesOf(path: string): Promise<string> {
    const relations = await textOf(this.archive, path.replace(/[^/]*$/, '_rels/$&.rels'));
    const tables = relations.match(/(?<=["'/])tables\/[^"']+/g) ?? [];
    return (await Promise.all(tables.map((table) => textOf(this.archive, `xl/${table}`)))).join('');
  }
}

async function textOf(archive: OfficeArchive, path: string): Promise<string> {
  return plainXml((await archive.text(path)) ?? '');
}
