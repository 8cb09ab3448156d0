import { useTranslation } from '../i18n/use-translation.ts';
import type { LegendClass, LegendMark, LegendSection } from './legend.ts';

/** Explains the colours and sizes of the layers that are shown. */
export function MapLegend({ sections }: { sections: readonly LegendSection[] }) {
  const { t } = useTranslation();
  if (sections.length === 0) return null;
  return (
    <details className="map-legend" open>
      <summary>{t('geo.legend')}</summary>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: makes a long legend scrollable with the keyboard. */}
      <div tabIndex={0}>
        {sections.map(({ layerId, channel, title, mark, classes }) => (
          <section key={`${layerId} ${channel}`}>
            {title && <strong title={title}>{title}</strong>}
            <ul>
              {classes.map((entry) => (
                <li key={entry.label}>
                  <LegendSample mark={mark} {...entry} />
                  <span title={entry.label}>{entry.label}</span>
                </li>
              ))}
            </ul>
          </section>
        ))}
      </div>
    </details>
  );
}

function LegendSample({ mark, color, size }: LegendClass & { mark: LegendMark }) {
  return (
    <svg width="22" height="16" aria-hidden="true" fill={color}>
      {mark === 'circle' && <circle cx="11" cy="8" r={Math.min(7, Math.max(1.5, size))} />}
      {mark === 'line' && <Stripe width={Math.min(12, Math.max(1, size))} />}
      {mark === 'fill' && <rect x="3" y="2.5" width="16" height="11" rx="2" stroke="var(--line)" />}
    </svg>
  );
}

function Stripe({ width }: { width: number }) {
  return <rect y={8 - width / 2} width="22" height={width} rx={width / 2} />;
}
