import type { CanvasRendererProps } from '../canvas/canvas-view.ts';
import { isOfficeFormat } from '../shared/documents.ts';
import { lazyView } from '../shared/lazy-view.tsx';
import { ReportReader } from './report-reader.tsx';
import '../styles/documents.css';

const OfficeReader = lazyView(async () => ({ default: (await import('./office-reader.tsx')).OfficeReader }));

export default function DocumentCanvasRenderer({
  view,
  active,
  documentPositions,
  onContextChange,
}: CanvasRendererProps) {
  if (view.kind !== 'document') return null;
  if (isOfficeFormat(view.format)) {
    return <OfficeReader view={view} active={active} onContext={(target) => onContextChange(target)} />;
  }
  return (
    <ReportReader
      view={view}
      active={active}
      positions={documentPositions}
      onContext={(find) => onContextChange(find)}
    />
  );
}
