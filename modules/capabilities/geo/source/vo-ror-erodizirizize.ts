import type { JsonRecord } from '../../../../contracts/common.ts';
import type { ActivateExtension, ToolOutput } from '../../../../contracts/extension.ts';
import { registerHostTool } from '../../../shared/host-tool.ts';
import { readContract, registerTool } from '../../../shared/tool-contract.ts';
import { publishGeodata } from './geodata.ts';
import { presentVisualization } from './visualization.ts';

const SERVICE = {
  environmentPrefix: 'BRELK_GEO',
  errorKind: 'brelk-geo-error',
  unknownCode: 'geo_result_unknown',
  cancelledCode: 'geo_cancelled',
  advice: {
    geo_not_available: 'Show the map with present_visualization first.',
    scene_revision_changed: 'Use the sceneRevision that the last present_visualization of this map gave.',
    unstable_feature_source:
      'Features can be picked only from data of publish_geodata in which each has an id of its own: name the property that holds it as the idField of the source.',
  },
};

const activate: ActivateExtension = (host) => {
  const present = readContract(host, 'tool-contract.json');
  registerTool(host, present, ({ input }) => {
    const { visualization, canvas, gaps } = presentVisualization(input, host.branch());
    const { visualizationId, revision } = visualization;
    const isAttachable = canvas
      ? {}
      : { note: 'The map is shown, but too large for the user to attach to a message. Publish its data for that.' };
    const details = { kind: present.output.detailsKind, visualization, ...(canvas && { canvas }) };
    const warnings = gaps.length > 0 ? { warnings: gaps } : {};
    return result({ visualizationId, sceneRevision: revision, ...warnings, ...isAttachable }, details);
  });

  const publish = readContract(host, 'publish-contract.json');
  registerTool(host, publish, async ({ input: { path, title } }) => {
    const resource = await publishGeodata(host.cwd, String(path), typeof title === 'string' ? title : undefined);
    // House numbers and dates look like these as well, so they matter only to a map that takes them for numbers.
    return result({ ...resource, unreadNumbers: undefined }, { kind: publish.output.detailsKind, resource });
  });

  for (const name of ['inspect', 'request', 'screenshot']) {
    // Code that reads the history looks for the user's answer at the top level of the text.
    const text = ({ result }: JsonRecord) => result;
    registerHostTool(host, SERVICE, { contractFile: `${name}-contract.json`, route: `geo/${name}`, text });
  }
};

function result(answer: object, details: object): ToolOutput {
  return { content: [{ type: 'text', text: JSON.stringify(answer) }], details };
}

export default activate;
