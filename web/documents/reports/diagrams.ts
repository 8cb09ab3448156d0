import mermaid from 'mermaid';

const COLORS = '#2f7f78 #cc8c2e #6f8fb3 #b5573f #87a05e #8a6f9e #b39a62 #5b6b73 #4fa89d #d9a85f #93adc8 #cb8069'.split(
  ' ',
);
/** The first colour is for bars. It is light, because lines are drawn above them. */
const CHART_COLORS = ['#84b9b2', '#b5573f', '#3f6c9c', '#cc8c2e', '#87a05e', '#8a6f9e'];

mermaid.initialize({
  startOnLoad: false,
  securityLevel: 'strict',
  theme: 'neutral',
  // The theme's own greys are hard to match with a legend.
  themeVariables: {
    ...Object.fromEntries(COLORS.map((color, index) => [`pie${index + 1}`, color])),
    pieOpacity: '1',
    pieStrokeColor: '#fff',
    pieOuterStrokeColor: '#fff',
    pieSectionTextColor: '#fff',
    xyChart: { backgroundColor: 'transparent', plotColorPalette: CHART_COLORS.join() },
  },
  // Gantt charts are as wide as a page, so that their dates don't overlap.
  gantt: { useWidth: 900, fontSize: 14, sectionFontSize: 14, barHeight: 26, barGap: 6, axisFormat: '%m-%d' },
  suppressErrorRendering: true,
  // The same font on screen and in print, because labels are measured with it.
  fontFamily: '"Microsoft YaHei", "PingFang SC", "Noto Sans CJK SC", sans-serif',
});

/** Returns a diagram as SVG, with the width at which it is drawn. Fails if the text isn't a valid diagram. */
export async function renderDiagram(id: string, text: string): Promise<{ svg: string; width: number }> {
  const { svg, width } = await mermaid.render(id, text);
  const template = document.createElement('template');
  // Styles within a diagram may refer to images on other servers.
  template.innerHTML = svg.replace(/@import[^;]*;|url\((?!\s*['"]?#)[^)]*\)/gi, 'none');
  for (const element of template.content.querySelectorAll('*')) {
    if (element.localName === 'a' && /^https?:/i.test(element.getAttribute('href') ?? '')) {
      element.setAttribute('target', '_blank');
      element.setAttribute('rel', 'noopener noreferrer');
    } else removeAddresses(element);
  }
  const drawing = template.content.querySelector('svg');
  if (!drawing?.hasAttribute('aria-labelledby')) {
    const labels = [...template.content.querySelectorAll('text, foreignObject')].map((label) =>
      label.textContent?.trim(),
    );
    drawing?.setAttribute('aria-label', labels.filter(Boolean).join(', ') || 'SVG');
  }
  return { svg: template.innerHTML, width };
}

/** Removes addresses of other servers, to which a diagram's images may also refer. */
function removeAddresses(element: Element): void {
  for (const name of ['href', 'xlink:href', 'src']) {
    if (!/^(?:#|data:image\/)/i.test(element.getAttribute(name) ?? '#')) element.removeAttribute(name);
  }
}
