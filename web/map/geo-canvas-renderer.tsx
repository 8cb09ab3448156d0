import type { CanvasRendererProps } from '../canvas/canvas-view.ts';
import { MapPanel } from './map-panel.tsx';
import 'maplibre-gl/dist/maplibre-gl.css';
import '../styles/map.css';

export default function GeoCanvasRenderer({ view, ...props }: CanvasRendererProps) {
  return view.kind === 'geo' ? <MapPanel envelope={view.envelope} {...props} /> : null;
}
