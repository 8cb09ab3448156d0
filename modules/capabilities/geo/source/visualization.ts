import { randomUUID } from 'node:crypto';
import { type CanvasPresentation, parseCanvasPresentation } from '../../../../contracts/canvas.ts';
import { GEO_CANVAS_ADAPTER_ID } from '../../../../contracts/canvas-document.ts';
import { asRecord, type JsonRecord } from '../../../../contracts/common.ts';
import type { HistoryEntry } from '../../../../contracts/extension.ts';
import {
  formatSceneValidationErrors,
  type GeoOperation,
  parseGeoScene,
  parseVisualizationEnvelopeStructured,
  type VisualizationEnvelope,
  visualizationEnvelope,
} from '../../../../contracts/geo.ts';
import { CANVAS_PRESENTATION_PROTOCOL, CANVAS_PRESENTATION_VERSION } from '../../../../contracts/version.ts';

/** The next revision of a map, with its presentation on the canvas unless the map is too large for one. */
export function presentVisualization(
  input: JsonRecord,
  branch: readonly HistoryEntry[],
): { visualization: VisualizationEnvelope; canvas: CanvasPresentation | undefined } {
  const visualizationId = String(input.visualizationId);
  const operation = input.operation as GeoOperation;
  const scene = operation === 'clear' ? null : soundScene(input.scene);
  const { title, description } = asRecord(input.summary) ?? scene?.metadata ?? {};
  const envelope = visualizationEnvelope({
    visualizationId,
    revision: branch.reduce((highest, entry) => Math.max(highest, revisionIn(entry, visualizationId)), 0) + 1,
    operation,
    scene,
    summary: { title: String(title ?? visualizationId), ...(description ? { description: String(description) } : {}) },
  });
  const { value: visualization, diagnostics } = parseVisualizationEnvelopeStructured(envelope);
  if (!visualization) throw new Error(diagnostics.map(({ message }) => message).join('\n'));
  return { visualization, canvas: parseCanvasPresentation(presentationOf(visualization)) };
}

function soundScene(value: unknown) {
  const result = parseGeoScene(value);
  if (!result.ok) throw new Error(formatSceneValidationErrors('The map cannot be shown:', result));
  return result.value;
}

function revisionIn({ message }: HistoryEntry, visualizationId: string): number {
  const visualization = asRecord(asRecord(asRecord(message)?.details)?.visualization);
  const revision = visualization?.visualizationId === visualizationId ? visualization.revision : 0;
  return typeof revision === 'number' ? revision : 0;
}

function presentationOf(envelope: VisualizationEnvelope): CanvasPresentation {
  const { visualizationId, revision, operation, scene, summary, generatedAt } = envelope;
  const resources = (scene?.sources ?? []).flatMap((source) =>
    source.type === 'geojson-resource'
      ? { scope: 'capability' as const, moduleId: 'com.orbanquel.geo', resourceId: source.resourceId }
      : [],
  );
  return {
    protocol: CANVAS_PRESENTATION_PROTOCOL,
    version: CANVAS_PRESENTATION_VERSION,
    presentationId: randomUUID(),
    adapterId: GEO_CANVAS_ADAPTER_ID,
    kind: 'geo',
    viewId: `geo:${visualizationId}`,
    revision,
    operation: operation === 'clear' || operation === 'focus' ? operation : revision === 1 ? 'present' : 'update',
    title: summary.title,
    resources: resources.slice(0, 16),
    payload: envelope,
    generatedAt,
  };
}
