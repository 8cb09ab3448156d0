/*
 * Takes over the drawing of charts from the slide library. Each chart part that can be read is
 * replaced by a tiny chart whose title carries a number, and the chart itself is kept in a list
 * under that number. After the library has drawn a slide, the number in the title leads back to
 * the chart, which is drawn at the size the library gave it. The source and the draw function
 * therefore belong together.
 */
import type { PptxSourceModel } from '@pptx-glimpse/document';
import { drawChart } from '../charts/chart-drawing.ts';
import type { Chart } from '../charts/chart-model.ts';
import { readChart, writePoints } from '../charts/chart-reader.ts';
import { parseXml } from '../office/office-xml.ts';

/**
 * The slide library positions charts correctly, but draws few of them right. So it gets a title in place of each chart,
 * and the drawn title is then replaced by the chart.
 */
interface ChartedSlides {
  readonly source: PptxSourceModel;
  /** Adds the charts to a slide that the library has drawn. */
  draw(svg: string): string;
}

const CHART_NAMESPACE = 'http://schemas.openxmlformats.org/drawingml/2006/chart';
const MAIN_NAMESPACE = 'http://schemas.openxmlformats.org/drawingml/2006/main';
/**
 * Matches the rectangle and title that the library draws for a marker. It has to change along with
 * the text written in placeholder().
 */
const PLACE = /<rect width="([\d.]+)" height="([\d.]+)" [^>]*\/><text [^>]*>OFFICE-CHART-(\d+)<\/text>/g;

export function withCharts(source: PptxSourceModel): ChartedSlides {
  const charts: { readonly chart: Chart; readonly accents: readonly string[] }[] = [];
  const rawParts = source.packageGraph.rawParts?.map((part) => {
    if (part.kind !== 'binary' || !part.contentType.endsWith('drawingml.chart+xml')) return part;
    const xml = parseXml(new TextDecoder().decode(part.bytes));
    const accents = accentsFor(source, part.partPath);
    const chart = readChart(xml, accents);
    // A chart that can't be read stays with the library and takes no number. Its part is still
    // written anew, to keep what writePoints changed.
    if (!chart) {
      writePoints(xml);
      return { ...part, bytes: new TextEncoder().encode(new XMLSerializer().serializeToString(xml)) };
    }
    charts.push({ chart, accents });
    return { ...part, bytes: new TextEncoder().encode(placeholder(charts.length - 1)) };
  });
  return {
    source: rawParts ? { ...source, packageGraph: { ...source.packageGraph, rawParts } } : source,
    draw: (svg) =>
      svg.replace(PLACE, (place, width, height, index) => {
        const known = charts[Number(index)];
        return known ? drawChart(known.chart, Number(width), Number(height), known.accents) : place;
      }),
  };
}

/** Returns the colours of the theme that the slide with this chart has. */
function accentsFor({ slides, slideLayouts, slideMasters, themes, packageGraph }: PptxSourceModel, chart: string) {
  // The slash stays in the name, so that "/chart1.xml" fits "../charts/chart1.xml" but not
  // "../charts/barchart1.xml".
  const name = chart.replace(/^.*\//, '/');
  const user = packageGraph.relationships.find(({ relationships }) =>
    relationships.some(({ target }) => target.endsWith(name)),
  );
  const slide = slides.find(({ partPath }) => partPath === user?.sourcePartPath);
  const layout = slideLayouts.find(({ partPath }) => partPath === slide?.layoutPartPath);
  const master = slideMasters.find(({ partPath }) => partPath === layout?.masterPartPath);
  const theme = themes.find(({ partPath }) => partPath === master?.themePartPath) ?? themes[0];
  return [1, 2, 3, 4, 5, 6].flatMap((number) => {
    const color = theme?.colorScheme?.colors[`accent${number}`];
    // Accents that aren't plain RGB values are left out, so the list can have fewer than six
    // colours and later ones move up.
    return color?.kind === 'srgb' ? [`#${color.hex}`] : [];
  });
}

/**
 * Index 3 becomes the title "OFFICE-CHART-3", from which the drawn slide gives back 3.
 */
function placeholder(index: number): string {
  const title = `<c:title><c:tx><c:rich><a:p><a:r><a:t>OFFICE-CHART-${index}</a:t></a:r></a:p></c:rich></c:tx></c:title>`;
  return `<c:chartSpace xmlns:c="${CHART_NAMESPACE}" xmlns:a="${MAIN_NAMESPACE}"><c:chart>${title}<c:plotArea><c:barChart><c:barDir val="col"/></c:barChart></c:plotArea></c:chart></c:chartSpace>`;
}
