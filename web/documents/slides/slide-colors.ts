import { asOoxmlPercent, type SourceShape, type SourceTheme } from '@pptx-glimpse/document';
import type { SlidePart } from './slide-part.ts';

/** The linear brightness of a colour halfway to white. */
const MIDDLE_LIGHT = 0.214;
/** The colours that are black, or white where the whole design is dark. White can't become lighter. */
const BLACK = /^(?:tx1|dk1|0{6})$/;

/** Knows all ways to write a colour. */
const pen = document.createElement('canvas').getContext('2d');

/** Rewrites colours that the slide library can't read, or mixes wrongly. */
export function mendColors(slide: SlidePart): void {
  const write = (color: Element, css: string) => {
    if (!pen) return;
    pen.fillStyle = css;
    const plain = slide.element('<a:srgbClr/>');
    plain.setAttribute('val', pen.fillStyle.slice(1).toUpperCase());
    plain.append(...color.children);
    color.replaceWith(plain);
  };
  const share = (color: Element, name: string) => Number(color.getAttribute(name)) / 100_000;
  for (const color of slide.all('prstClr')) {
    const name = color.getAttribute('val') ?? '';
    write(
      color,
      name
        .replace(/^dk/, 'dark')
        .replace(/^lt/, 'light')
        .replace(/^med(?!ium)/, 'medium'),
    );
  }
  for (const color of slide.all('hslClr')) {
    const hue = Number(color.getAttribute('hue')) / 60_000;
    write(color, `hsl(${hue} ${share(color, 'sat') * 100}% ${share(color, 'lum') * 100}%)`);
  }
  for (const color of slide.all('scrgbClr')) {
    const parts = ['r', 'g', 'b'].map((name) => Math.round(255 * brightened(share(color, name))));
    write(color, `rgb(${parts.join(' ')})`);
  }
  for (const tint of slide.all('tint')) {
    const isBlack = BLACK.test(tint.parentElement?.getAttribute('val') ?? '');
    tint.setAttribute('val', String(tintFor(Number(tint.getAttribute('val')), isBlack)));
  }
}

/** The library mixes colours with white without regard to their brightness. Both values are in thousandths of a percent. */
function tintFor(value: number, isBlack = false): number {
  const kept = value / 100_000;
  const [light, shade] = isBlack ? [0, 0] : [MIDDLE_LIGHT, 0.5];
  const mixed = brightened(light * kept + 1 - kept);
  return Math.round(((mixed - shade) / (1 - shade)) * 100_000);
}

/**
 * Returns the pale gradient that a shape has from its design. The library would fill the shape with the plain colour, which
 * is often that of its text.
 */
export function paleFill({ fill, style }: SourceShape, theme: SourceTheme | undefined): Pick<SourceShape, 'fill'> {
  const { index = 0, color } = style?.fillRef ?? {};
  const gradient = theme?.formatScheme?.fillStyles[index - 1];
  if (fill || !color || gradient?.kind !== 'gradient') return {};
  const stops = gradient.stops.flatMap((stop) => {
    const tint = stop.color.transforms?.find(({ kind, value }) => kind === 'tint' && value < 100_000);
    if (!tint) return [];
    const mixed = { kind: 'tint', value: asOoxmlPercent(tintFor(tint.value)) } as const;
    return { ...stop, color: { ...color, transforms: [...(color.transforms ?? []), mixed] } };
  });
  return stops.length === gradient.stops.length ? { fill: { ...gradient, stops } } : {};
}

/** Converts a share of light to the value that colours have in files. */
function brightened(light: number): number {
  return light <= 0.0031 ? light * 12.92 : 1.055 * light ** (1 / 2.4) - 0.055;
}
