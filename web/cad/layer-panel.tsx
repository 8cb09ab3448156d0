import { useTranslation } from '../i18n/use-translation.ts';
import { Button } from '../shared/button.tsx';
import type { LayerState } from './cad-viewer.ts';

interface LayerPanelProps {
  readonly layers: readonly LayerState[];
  /** The layers of the selected entities. */
  readonly selected: readonly string[];
  readonly onShow: (name: string, isShown: boolean) => void;
  readonly onShowAll: () => void;
}

export function LayerPanel({ layers, selected, onShow, onShowAll }: LayerPanelProps) {
  const { t } = useTranslation();
  const visible = layers.filter(isShown).length;
  return (
    <fieldset className="cad-layers" aria-label={t('canvas.cad.layersPanel')}>
      <header>
        <strong>{t('canvas.cad.layers')}</strong>
        <span>
          {visible}/{layers.length}
        </span>
        <Button variant="outline" disabled={visible === layers.length} onClick={onShowAll}>
          {t('canvas.cad.showAllLayers')}
        </Button>
      </header>
      {layers.length === 0 && <p className="note">{t('canvas.cad.noLayers')}</p>}
      <ul>
        {layers.map((layer) => {
          const { name, color } = layer;
          const state = stateKey(layer);
          const label = state && t(state);
          return (
            <li key={name} data-selected={selected.includes(name)} title={label ? `${name} · ${label}` : name}>
              <label>
                <input
                  type="checkbox"
                  aria-label={t('canvas.cad.toggleLayer', { name })}
                  checked={isShown(layer)}
                  onChange={({ currentTarget }) => onShow(name, currentTarget.checked)}
                />
                <i style={{ background: color }} />
                <span>{name}</span>
                {label && <small>{label}</small>}
              </label>
            </li>
          );
        })}
      </ul>
    </fieldset>
  );
}

function isShown({ isOn, isFrozen }: LayerState): boolean {
  return isOn && !isFrozen;
}

function stateKey({ isOn, isFrozen, isLocked }: LayerState) {
  if (isFrozen) return 'canvas.cad.layerFrozen' as const;
  if (isLocked) return 'canvas.cad.layerLocked' as const;
  return isOn ? undefined : ('canvas.cad.layerHidden' as const);
}
