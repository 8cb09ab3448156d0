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
};

const activate: ActivateExtension = (host) => {
  const present = readContract(host, 'tool-contract.json');
  registerTool(host, present, ({ input }) => {
    const { visualization, canvas } = presentVisualization(input, host.branch());
    const { visualizationId, revision } = visualization;
    const isAttachable = canvas
      ? {}
      : { note: 'The map is shown, but too large for the user to attach to a message. Publish its data for that.' };
    const details = { kind: present.output.detailsKind, visualization, ...(canvas && { canvas }) };
    return result({ visualizationId, sceneRevision: revision, ...isAttachable }, details);
  });

  const publish = readContract(host, 'publish-contract.json');
  registerTool(host, publish, async ({ input: { path, title } }) => {
    const published = await publishGeodata(host.cwd, String(path), typeof title === 'string' ? title : undefined);
    const { resource, ...findings } = published;
    return result({ ...resource, ...findings }, { kind: publish.output.detailsKind, resource });
  });

  for (const name of ['inspect', 'request', 'screenshot']) {
    // Readers of a history look for the user's answer at the top of the text.
    const text = ({ result }: JsonRecord) => result;
    registerHostTool(host, SERVICE, { contractFile: `${name}-contract.json`, route: `geo/${name}`, text });
  }
};

function result(answer: object, details: object): ToolOutput {
  return { content: [{ type: 'text', text: JSON.stringify(answer) }], details };
}

export default activate;
