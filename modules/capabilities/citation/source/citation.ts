import { parseCitationEnvelope } from '../../../../contracts/citation.ts';
import type { JsonRecord } from '../../../../contracts/common.ts';
import type { ActivateExtension } from '../../../../contracts/extension.ts';
import { registerHostTool } from '../../../shared/host-tool.ts';

const SERVICE = {
  environmentPrefix: 'BRELK_CITATION',
  errorKind: 'brelk-citation-error',
  unknownCode: 'citation_result_unknown',
  cancelledCode: 'citation_cancelled',
};

const activate: ActivateExtension = (host) => {
  registerHostTool(host, SERVICE, { contractFile: 'tool-contract.json', route: 'citations/resolve', text: whatToCite });
};

/** What the model needs to cite each item and to find its file again; digests and times would be half of the answer. */
function whatToCite({ citations }: JsonRecord): object {
  const { sources, evidence } = parseCitationEnvelope(citations) ?? { sources: [], evidence: [] };
  return {
    sources: sources.map(({ sourceVersionId, title, content, metadata }) => ({
      title,
      url: metadata?.url,
      path: content.kind === 'file' ? content.path : undefined,
      sourceVersionId,
      evidence: evidence
        .filter((item) => item.sourceVersionId === sourceVersionId)
        .map(({ evidenceId, contentKind, locator }) => ({ evidenceId, contentKind, locator })),
    })),
  };
}

export default activate;
