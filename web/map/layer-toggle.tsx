import type { GeoLayer } from '../../contracts/geo-layers.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { layerMark } from './legend.ts';

export function LayerToggle({
  layer,
  isShown,
  onVisibility,
}: {
  layer: GeoLayer;
  isShown: boolean;
  onVisibility: (isVisible: boolean) => void;
}) {
  const { t } = useTranslation();
  const { id, title = id, type } = layer;
  const { mark, colors } = layerMark(layer);
  const stripes = colors.map((color, index) => {
    const [from, to] = [index, index + 1].map((edge) => `${(100 * edge) / colors.length}%`);
    return `${color} ${from} ${to}`;
  });
  return (
    <li data-hidden={!isShown}>
      <label title={title}>
        <input type="checkbox" checked={isShown} onChange={({ target }) => onVisibility(target.checked)} />
        <i data-mark={mark} style={{ background: `linear-gradient(90deg, ${stripes.join(', ')})` }} />
        <span>{title}</span>
        <small>{t(`geo.type.${type}`)}</small>
      </label>
    </li>
  );
}
