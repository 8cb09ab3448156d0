import mermaid from 'mermaid';

mermaid.initialize({
  startOnLoad: false,
  securityLevel: 'strict',
  theme: 'neutral',
  suppressErrorRendering: true,
  // The same on paper as on the screen: labels are measured with it.
  fontFamily: '"Microsoft YaHei", "PingFang SC", "Noto Sans CJK SC", sans-serif',
});

/** A diagram as SVG; fails for a text that isn't one. */
export async function renderDiagram(id: string, text: string): Promise<string> {
  const { svg } = await mermaid.render(id, text);
  return (
    svg
      // Styles that a diagram brings along may name pictures on other servers.
      .replace(/@import[^;]*;|url\((?!\s*['"]?#)[^)]*\)/gi, 'none')
      // Its nodes may be such pictures themselves. Their names stay.
      .replace(/(<image\b[^>]*?)\s(?:xlink:)?href="(?!data:)[^"]*"/gi, '$1')
  );
}
