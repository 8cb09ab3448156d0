import type { NativeText } from './native-text.ts';
import type { WaitingPage } from './platform/platform.ts';

/** The workbench's own colours, so that it appears without a flash. Their order is background, text, line, accent. */
const SAND = ['#efe9de', '#6a6153', '#c9bea9', '#0c665c'];
const THEMES = new Map([
  ['light', ['#eceff1', '#5d686f', '#c3cbd0', '#08695f']],
  ['dark', ['#0a0f14', '#8d9ba5', '#31404d', '#5cc8b6']],
]);

/** The page that the window shows until the host is ready. `stored` is the workbench's local storage. */
export function waitingPage(title: string, text: NativeText, stored: ReadonlyMap<string, string>): WaitingPage {
  const theme = stored.get('brelk-theme') ?? '';
  const [ground, ink, line, accent] = THEMES.get(theme) ?? SAND;
  const html = `<!doctype html>
<meta charset="utf-8">
<title>${title}</title>
<style>
html { height: 100%; background: ${ground}; }
body { display: grid; place-content: center; justify-items: center; gap: 18px; height: 100%; margin: 0;
  color: ${ink}; font: 13.5px/1.45 Inter, system-ui, "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; }
svg { width: 44px; fill: none; stroke: ${accent}; stroke-width: 1.5; stroke-linecap: round; }
p { margin: 0; }
i { width: 140px; height: 2px; overflow: hidden; border-radius: 1px; background: ${line}; }
i::after { display: block; width: 40%; height: 100%; background: ${accent}; content: ""; animation: pass 1.4s ease-in-out infinite; }
@keyframes pass { from { transform: translateX(-100%); } to { transform: translateX(250%); } }
@media (prefers-reduced-motion: reduce) { i::after { animation: none; } }
</style>
<svg viewBox="0 0 24 24" aria-hidden="true"><circle cx="12" cy="12" r="8.2"/><path d="M12 3.8v5.4M12 14.8v5.4M3.8 12h5.4M14.8 12h5.4"/><circle cx="12" cy="12" r="2.8"/></svg>
<p role="status">${text('正在启动…', 'Starting…')}</p>
<i></i>`;
  return { html, isDark: theme === 'dark' };
}
