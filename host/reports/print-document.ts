const ENTITIES = new Map([
  ['&', '&amp;'],
  ['<', '&lt;'],
  ['>', '&gt;'],
  ['"', '&quot;'],
]);

/** The appearance of a report on paper. On the screen, the workbench uses a style of its own. */
const STYLE = `
@page { size: A4; margin: 18mm 16mm 20mm; }
* { box-sizing: border-box; }
body { margin: 0; color: #1f2328; background: #fff; font: 10.5pt/1.75 "Songti SC", "Noto Serif CJK SC", "Microsoft YaHei", sans-serif; }
p { margin: .7em 0; }
h1, h2, h3, h4 { margin: 1.4em 0 .5em; line-height: 1.35; break-after: avoid; }
h1 { margin-top: 0; font-size: 22pt; }
h2 { font-size: 16pt; }
h3 { font-size: 13pt; }
h4 { font-size: 11pt; }
li, tr, img, svg { break-inside: avoid; }
img, svg { display: block; max-width: 100%; max-height: 235mm; margin: .8em auto; }
table { width: 100%; border-collapse: collapse; font-size: 8pt; }
th, td { padding: .4em .6em; border: .5pt solid #c9ced6; text-align: left; vertical-align: top; }
th { background: #f1f3f6; font-weight: 600; }
code { padding: .1em .3em; border-radius: 2pt; background: #f1f3f6; font: 8.5pt ui-monospace, Menlo, Consolas, "DejaVu Sans Mono", monospace; }
pre { padding: .8em 1em; border-radius: 3pt; background: #f6f7f9; white-space: pre-wrap; overflow-wrap: anywhere; overflow: visible; }
pre code { padding: 0; background: none; }
blockquote { margin: 1em 0; padding: .1em 0 .1em 1em; border-left: 2.5pt solid #4a7ab5; color: #4c5561; }
hr { border: 0; border-top: .5pt solid #c9ced6; }
.table-wrapper { overflow: visible; }
.citation-marker { padding: 0 .25em; border: .5pt solid #9aa7b8; border-radius: 2pt; font-size: 7pt; line-height: 1.2; vertical-align: .35em; }
.citation-unavailable { color: #b3261e; font-size: 8pt; }
`;

/**
 * Returns the complete document to be printed. The report's HTML is inserted unchanged, because nothing in it can run
 * or load.
 */
export function documentHtml(title: string, reportHtml: string): string {
  const escapedTitle = title.replace(/[&<>"]/g, (character) => ENTITIES.get(character) ?? character);
  return `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<title>${escapedTitle}</title>
<style>${STYLE}</style>
</head>
<body>${reportHtml}</body>
</html>
`;
}
