/** The workbench's icons: outlines on a 16-unit grid, in the colour of the surrounding text. */
const DRAWINGS = {
  back: 'M9.5 3.5 5 8l4.5 4.5',
  bell: 'M4.2 11.2c.8-.8 1-2 1-3.9C5.2 5 6.4 3.6 8 3.6s2.8 1.4 2.8 3.7c0 1.9.2 3.1 1 3.9zM6.8 13.2c.7.6 1.7.6 2.4 0',
  cad: 'M3 13V3l10 10zM5.8 10.3V9l1.3 1.3z',
  check: 'm3.5 8.4 3 3 6-6.6',
  chevron: 'm5.5 6.5 2.5 3 2.5-3',
  citation: 'M6.5 4.5c-2 .8-3 2.2-3 4.2v2.8h3.3V8.2H5.2M13 4.5c-2 .8-3 2.2-3 4.2v2.8h3.3V8.2h-1.6',
  close: 'm4.3 4.3 7.4 7.4M11.7 4.3l-7.4 7.4',
  code: 'M5.5 4.5 2.5 8l3 3.5M10.5 4.5l3 3.5-3 3.5M8.9 3.5 7.1 12.5',
  command: 'm3 5 3 3-3 3M8 11.5h5',
  copy: 'M5.5 5.5h7v8h-7zM10.5 5.5v-3h-7v8h2',
  delete: 'M3 4.5h10M6.3 4.3V2.8h3.4v1.5M4.3 4.5l.6 8.7h6.2l.6-8.7M6.8 7v3.7M9.2 7v3.7',
  download: 'M8 2.8v7M5 7l3 3 3-3M3 13.2h10',
  edit: 'm3 13 .7-2.8 6.9-6.9 2.1 2.1-6.9 6.9z',
  external: 'M6.5 3.5h-3v9h9v-3M9 3h4v4M13 3 7.5 8.5',
  file: 'M4 2.5h5l3 3v8H4zM9 2.5v3h3',
  fit: 'M3 6V3h3M10 3h3v3M13 10v3h-3M6 13H3v-3',
  folder: 'M2.5 12.5v-9h4l1.3 1.6h5.7v7.4z',
  hand: 'M5.2 8.6V4.3a.9.9 0 0 1 1.8 0V7.5M7 7.3V3.2a.9.9 0 0 1 1.8 0v4.1M8.8 7.4V4a.9.9 0 0 1 1.8 0v4.3M10.6 8V5.8a.9.9 0 0 1 1.8 0v4c0 2.3-1.5 4-3.8 4-1.7 0-2.6-.7-3.4-2L3.4 9.2c-.5-.9.6-1.6 1.2-1l.9 1',
  history: 'M3.2 8A4.8 4.8 0 1 0 4.8 4.4L3 6M3 3v3h3M8 5.4V8l1.9 1.3',
  home: 'm2.8 7.5 5.2-4.3 5.2 4.3M4.2 6.6v6.2h7.6V6.6',
  image: 'M2.5 3.5h11v9h-11zM2.8 11.2l3.4-3.4 2.5 2.5 1.5-1.5 3 3M10.3 6.3h.01',
  info: 'M8 2.5a5.5 5.5 0 1 0 0 11 5.5 5.5 0 0 0 0-11M8 7.3v3.4M8 5.2h.01',
  layers: 'M8 2.8 2.5 5.7 8 8.6l5.5-2.9zM2.7 8.4 8 11.2l5.3-2.8M2.7 11 8 13.8l5.3-2.8',
  map: 'm2.5 4 3.7-1.5 3.6 1.5 3.7-1.5V12l-3.7 1.5L6.2 12l-3.7 1.5zM6.2 2.5V12M9.8 4v9.5',
  maximize: 'M3.5 3.5h9v9h-9z',
  menu: 'M3.5 3h9c.8 0 1.5.7 1.5 1.5v7c0 .8-.7 1.5-1.5 1.5h-9c-.8 0-1.5-.7-1.5-1.5v-7C2 3.7 2.7 3 3.5 3M6 3v10',
  minimize: 'M3.5 8h9',
  more: 'M3.4 8h.8M7.6 8h.8M11.8 8h.8',
  panel: 'M2.5 2.5h4.4v4.4H2.5zM9.1 2.5h4.4v4.4H9.1zM2.5 9.1h4.4v4.4H2.5zM9.1 9.1h4.4v4.4H9.1z',
  pin: 'M8 14s4.2-4.1 4.2-7.4a4.2 4.2 0 0 0-8.4 0C3.8 9.9 8 14 8 14M8 5.2a1.4 1.4 0 1 0 0 2.8 1.4 1.4 0 0 0 0-2.8',
  plus: 'M8 3.5v9M3.5 8h9',
  pointer: 'M4 2.8 12.3 7 8.7 8.4 7.1 12z',
  refresh: 'M13 8a5 5 0 1 1-1.5-3.6M13 2.5v3h-3',
  report: 'M3.5 2.5h9v11h-9zM5.8 5.5h4.4M5.8 8h4.4M5.8 10.5h2.4',
  restore: 'M3.5 5.5h7v7h-7zM5.5 5.5v-2h7v7h-2',
  search: 'M7 3a4 4 0 1 0 0 8 4 4 0 0 0 0-8M10 10l3.2 3.2',
  selectBox: 'M3 5V3h2M7 3h2M11 3h2v2M13 7v2M13 11v2h-2M9 13H7M5 13H3v-2M3 9V7',
  send: 'M8 13V3.5M4 7.3 8 3.3l4 4',
  settings:
    'M8 6a2 2 0 1 0 0 4 2 2 0 0 0 0-4M8 2.2v1.6M8 12.2v1.6M2.2 8h1.6M12.2 8h1.6M3.9 3.9 5 5M11 11l1.1 1.1M12.1 3.9 11 5M5 11l-1.1 1.1',
  stop: 'M4.5 4.5h7v7h-7z',
  table: 'M2.5 3.5h11v9h-11zM2.5 6.5h11M2.5 9.5h11M6.3 6.5v6',
  task: 'M3 4.2 4.2 5.4 6.3 3M3 10.2l1.2 1.2 2.1-2.4M8.3 4.6H13M8.3 10.8H13',
  tool: 'M13 5.1 10.9 7.2 8.8 5.1 10.9 3a3.4 3.4 0 0 0-4.4 4.2L2.9 10.8a1.6 1.6 0 0 0 2.3 2.3l3.6-3.6A3.4 3.4 0 0 0 13 5.1',
  video:
    'M3.2 4h6.1c.7 0 1.2.5 1.2 1.2v5.6c0 .7-.5 1.2-1.2 1.2H3.2C2.5 12 2 11.5 2 10.8V5.2C2 4.5 2.5 4 3.2 4M10.5 7 14 5v6l-3.5-2',
  warning: 'M8 2.8 2.2 13h11.6zM8 6.5v3.2M8 11.3h.01',
  workspace: 'M2.5 12.5v-9h4l1.3 1.6h5.7v7.4zM2.5 7.4h11',
  write: 'm3 13 .7-2.8L10.6 3.3l2.1 2.1-6.9 6.9zM9.2 4.7l2.1 2.1',
} as const;

/**
 * The names come from the keys of the table, so a new drawing can be used as soon as it has an
 * entry, and removing one makes the compiler report the places that still name it. Some names are
 * also passed on from other values: `classifyFile` uses the kinds "report", "image", "table" and
 * "code" directly as icon names, so renaming one of these keys means changing that function too.
 */
export type IconName = keyof typeof DRAWINGS;

/**
 * Draws an icon as a single path, in which each `M` lifts the pen and starts another stroke. For
 * "plus", `M8 3.5v9` runs down from 3.5 to 12.5 at x = 8, and `M3.5 8h9` crosses it at y = 8.
 * Size, stroke and fill aren't set here, so they must come from the styles: SVG by itself would
 * fill the shapes and draw no outline. An empty `className` counts as none. The icon is hidden
 * from screen readers, so a button that shows nothing else needs a label of its own.
 */
export function Icon({ name, className }: { name: IconName; className?: string }) {
  return (
    <svg className={className ? `icon ${className}` : 'icon'} viewBox="0 0 16 16" aria-hidden="true" focusable="false">
      <path d={DRAWINGS[name]} />
    </svg>
  );
}
