/** The 255 numbered colours of drawings. */

/** Colour 7 is black on paper, so it differs a little from true white. */
const CONTRASTING = 0xfffffe;
const NAMED = [0xff0000, 0xffff00, 0x00ff00, 0x00ffff, 0x0000ff, 0xff00ff, CONTRASTING, 0x808080, 0xc0c0c0];
const GREYS = [0x333333, 0x505050, 0x696969, 0x828282, 0xbebebe, 0xffffff];
const BRIGHTNESS = [1, 0.65, 0.5, 0.3, 0.15];

export function indexedColor(index: number): number {
  if (index >= 250) return GREYS[index - 250] ?? 0xffffff;
  if (index < 10) return NAMED[index - 1] ?? CONTRASTING;
  const hue = (Math.floor(index / 10) - 1) * 15;
  const shade = index % 10;
  const value = BRIGHTNESS[Math.floor(shade / 2)] ?? 1;
  const pale = shade % 2 === 1 ? 0.5 : 0;
  const channel = (shift: number) => {
    // Each channel is full for a third of the colour circle, empty for another, and rises or falls in between.
    const distance = Math.abs(((hue + shift + 180) % 360) - 180);
    const pure = Math.min(1, Math.max(0, 2 - distance / 60));
    return Math.round(255 * value * (pure + (1 - pure) * pale));
  };
  return (channel(0) << 16) | (channel(240) << 8) | channel(120);
}
