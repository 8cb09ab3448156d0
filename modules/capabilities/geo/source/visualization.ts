import { randomUUID } from 'node:crypto';
import { type CanvasPresentation, parseCanvasPresentation } from '../../../../contracts/canvas.ts';
import { GEO_CANVAS_ADAPTER_ID } from '../../../../contracts/canvas-document.ts';
import { asFiniteNumber, asRecord, type JsonRecord } from '../../../../contracts/common.ts';
import type { HistoryEntry } from '../../../../contracts/extension.ts';
import {
  formatSceneValidationErrors,
  type GeoOperation,
  type GeoSource,
  parseGeoScene,
  parseVisualizationEnvelopeStructured,
  type VisualizationEnvelope,
  visualizationEnvelope,
} from '../../../../contracts/geo.ts';
import { anyText, listOf, members } from '../../../../contracts/parser-kit.ts';
import { CANVAS_PRESENTATION_PROTOCOL, CANVAS_PRESENTATION_VERSION } from '../../../../contracts/version.ts';
import { type DataOutline, gapsOf, type KnownData, outlineOf } from './data-outline.ts';

/** Returns nothing for data that an earlier version published. */
const readOutline = members<Omit<DataOutline, 'unreadNumbers'>, Pick<KnownData, 'bounds' | 'unreadNumbers'>>(
  { fields: listOf(anyText), geometryTypes: listOf(anyText) },
  { bounds: listOf(asFiniteNumber), unreadNumbers: asRecord },
);

export interface PresentedVisualization {
  visualization: VisualizationEnvelope;
  /** Absent if the map is too large for the canvas. */
  canvas: CanvasPresentation | undefined;
  /** What the map requests and its data lacks. */
  gaps: string[];
}

/** Creates the next revision of a map. */
export function presentVisualization(input: JsonRecord, branch: readonly HistoryEntry[]): PresentedVisualization {
  const visualizationId = String(input.visualizationId);
  const operation = input.operation as GeoOperation;
  const scene = operation === 'clear' ? null : soundScene(input.scene);
  const outlines = new Map(scene?.sources.map((source) => [source.id, outlineOfSource(source, branch)]));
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
  const gaps = scene ? gapsOf(scene, outlines) : [];
  return { visualization, canvas: parseCanvasPresentation(presentationOf(visualization)), gaps };
}

function soundScene(value: unknown) {
  const result = parseGeoScene(value);
  if (!result.ok) throw new Error(formatSceneValidationErrors('The map cannot be shown:', result));
  return result.value;
}

/** If this conversation never published the data, the map would stay empty, because the host wouldn't serve it. */
function outlineOfSource(source: GeoSource, branch: readonly HistoryEntry[]): KnownData | undefined {
  if (source.type === 'geojson-inline') return outlineOf(source.data.features);
  const resource = branch.flatMap(({ message }) => publishedIn(message, source.resourceId)).at(-1);
  if (resource) return readOutline(resource);
  throw new Error(
    `The map cannot be shown: this conversation has not published "${source.resourceId}". Use the resourceId that publish_geodata gives.`,
  );
}

function publishedIn(message: unknown, resourceId: string): JsonRecord[] {
  const { toolName, isError, details } = asRecord(message) ?? {};
  const resource = asRecord(asRecord(details)?.resource);
  return toolName === 'publish_geodata' && !isError && resource?.resourceId === resourceId ? [resource] : [];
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
