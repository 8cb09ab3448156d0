import type { DrawingModel } from './drawing-model.ts';
import { readDxf } from './dxf/dxf-document.ts';
import { indexedColor } from './entity-colors.ts';
import { drawEntity } from './entity-drawer.ts';
import { PieceCollector } from './piece-collector.ts';

const METRES = '6';

/** Turns a DXF file into the model that the viewer shows. */
export function buildDrawing(bytes: Uint8Array): DrawingModel {
  const pieces = new PieceCollector();
  let hasLayers = false;
  let onPaper = 0;
  const tables = readDxf(bytes, indexedColor, (record, found) => {
    // Keep the file's order of layers, which the drawing's author knows.
    if (!hasLayers) {
      for (const { name } of found.layers.values()) pieces.layerNumber(name);
      if (found.header.get('$INSUNITS') !== METRES) pieces.setScale(1000);
    }
    hasLayers = true;
    // Entities on a paper sheet aren't part of the model.
    if (record.number(67) !== 1) drawEntity(pieces, found, record);
    else if (record.type !== 'VIEWPORT') onPaper += 1;
  });
  const model = pieces.finish(tables);
  // A file that has nothing else would look empty.
  return model.handles.length > 0 || onPaper === 0
    ? model
    : { ...model, missing: [{ type: 'LAYOUT', count: onPaper }] };
}
