import type { PptxSourceModel } from '@pptx-glimpse/document';
import { drawChart } from './chart-drawing.ts';
import { readChart } from './chart-reader.ts';
import { parseXml } from './office-xml.ts';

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
const PLACE = /<rect width="([\d.]+)" height="([\d.]+)" [^>]*\/><text [^>]*>OFFICE-CHART-(\d+)<\/text>/g;

export function withCharts(source: PptxSourceModel): ChartedSlides {
  const colors = source.themes[0]?.colorScheme?.colors ?? {};
  const accents = [1, 2, 3, 4, 5, 6].flatMap((number) => {
    const color = colors[`accent${number}`];
    return color?.kind === 'srgb' ? [`#${color.hex}`] : [];
  });
  const charts: NonNullable<ReturnType<typeof readChart>>[] = [];
  const rawParts = source.packageGraph.rawParts?.map((part) => {
    if (part.kind !== 'binary' || !part.contentType.endsWith('drawingml.chart+xml')) return part;
    const xml = parseXml(new TextDecoder().decode(part.bytes));
    const chart = readChart(xml, accents);
    if (!chart) return part;
    charts.push(chart);
    return { ...part, bytes: new TextEncoder().encode(placeholder(charts.length - 1)) };
  });
  return {
    source: rawParts ? { ...source, packageGraph: { ...source.packageGraph, rawParts } } : source,
    draw: (svg) =>
      svg.replace(PLACE, (place, width, height, index) => {
        const chart = charts[Number(index)];
        return chart ? drawChart(chart, Number(width), Number(height), accents) : place;
      }),
  };
}

function placeholder(index: number): string {
  const title = `<c:title><c:tx><c:rich><a:p><a:r><a:t>OFFICE-CHART-${index}</a:t></a:r></a:p></c:rich></c:tx></c:title>`;
  return `<c:chartSpace xmlns:c="${CHART_NAMESPACE}" xmlns:a="${MAIN_NAMESPACE}"><c:chart>${title}<c:plotArea><c:barChart><c:barDir val="col"/></c:barChart></c:plotArea></c:chart></c:chartSpace>`;
}
