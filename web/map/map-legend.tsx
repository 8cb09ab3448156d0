/*
 * Renders the legend as a foldable box that starts open, with one block for each section and one
 * row for each class in it. Every row passes its colour and size to a small SVG sample beside the
 * label. The sample's width comes from the section and not from the class, so the labels of one
 * section line up.
 */
import { useTranslation } from '../i18n/use-translation.ts';
import { type LegendClass, type LegendMark, type LegendSection, markWidth } from './legend.ts';

/** Explains the colours and sizes of the layers that are shown. */
export function MapLegend({ sections }: { sections: readonly LegendSection[] }) {
  const { t } = useTranslation();
  // Leaves out the frame too, so that no empty box lies over the map.
  if (sections.length === 0) return null;
  return (
    <details className="map-legend" open>
      <summary>{t('geo.legend')}</summary>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: makes a long legend scrollable with the keyboard. */}
      <div tabIndex={0}>
        {sections.map((section) => {
          const { layerId, channel, title, mark, classes } = section;
          return (
            <section key={`${layerId} ${channel}`}>
              {title && <strong>{title}</strong>}
              <ul>
                {classes.map((entry) => (
                  <li key={entry.label}>
                    <LegendSample mark={mark} width={markWidth(section)} {...entry} />
                    <span>{entry.label}</span>
                  </li>
                ))}
              </ul>
            </section>
          );
        })}
      </div>
    </details>
  );
}

function LegendSample({ mark, width, color, size }: LegendClass & { mark: LegendMark; width: number }) {
  // A circle or line of size 24 gets a height of 24, and one of size 4 gets 16 with the shape
  // centred in it. A fill ignores the size, because its swatch is always 16 by 11.
  const height = mark === 'fill' ? 16 : Math.max(16, size);
  return (
    <svg width={width} height={height} aria-hidden="true" fill={color}>
      {mark === 'circle' && <circle cx={width / 2} cy={height / 2} r={size / 2} />}
      {mark === 'line' && (
        <rect y={Math.round((height - size) / 2)} width={width} height={size} rx={Math.min(size, width) / 2} />
      )}
      {mark === 'fill' && <rect x="3" y="2.5" width="16" height="11" rx="2" stroke="var(--line)" />}
    </svg>
  );
}
