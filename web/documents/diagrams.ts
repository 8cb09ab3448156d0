import mermaid from 'mermaid';

const COLORS = '#2f7f78 #cc8c2e #6f8fb3 #b5573f #87a05e #8a6f9e #b39a62 #5b6b73 #4fa89d #d9a85f #93adc8 #cb8069'.split(
  ' ',
);
/** Lines are drawn over the bars of the first colour. */
const CHART_COLORS = ['#84b9b2', '#b5573f', '#3f6c9c', '#cc8c2e', '#87a05e', '#8a6f9e'];

mermaid.initialize({
  startOnLoad: false,
  securityLevel: 'strict',
  theme: 'neutral',
  // Its greys are those of no legend.
  themeVariables: {
    ...Object.fromEntries(COLORS.map((color, index) => [`pie${index + 1}`, color])),
    pieOpacity: '1',
    pieStrokeColor: '#fff',
    pieOuterStrokeColor: '#fff',
    pieSectionTextColor: '#fff',
    xyChart: { backgroundColor: 'transparent', plotColorPalette: CHART_COLORS.join() },
  },
  // Plans are as wide as a page, and their dates don't run into each other.
  gantt: { useWidth: 900, fontSize: 14, sectionFontSize: 14, barHeight: 26, barGap: 6, axisFormat: '%m-%d' },
  suppressErrorRendering: true,
  // The same on paper as on the screen: labels are measured with it.
  fontFamily: '"Microsoft YaHei", "PingFang SC", "Noto Sans CJK SC", sans-serif',
});

/** A diagram as SVG, with the width in which it is drawn; fails for a text that isn't one. */
export async function renderDiagram(id: string, text: string): Promise<{ svg: string; width: number }> {
  const { svg, width } = await mermaid.render(id, text);
  const template = document.createElement('template');
  // Styles that a diagram brings along may name pictures on other servers.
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

/** So may its pictures. */
function removeAddresses(element: Element): void {
  for (const name of ['href', 'xlink:href', 'src']) {
    if (!/^(?:#|data:image\/)/i.test(element.getAttribute(name) ?? '#')) element.removeAttribute(name);
  }
}
