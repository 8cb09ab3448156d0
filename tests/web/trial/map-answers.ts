import type { GeoClientContext } from '../../../contracts/geo-interaction.ts';
import { sessionStore } from './frame-answers.ts';

/** The host's side of a map on the trial page. It records what it is sent, so that tests can read it. */

const sent: Record<string, unknown[]> = {};
Object.assign(window, { sent });

function keep<Answer>(name: string, answer: Answer) {
  return async (...body: unknown[]) => {
    sent[name] = [...(sent[name] ?? []), body.at(-1)];
    return answer;
  };
}

const settled = (name: string) => async (_: string, __: string, answer: object) => {
  sessionStore.set((state) => ({ ...state, geoInteractionBySession: { c: { contextCount: 0 } } }));
  await keep(name, undefined)(answer);
  return 'dataUrl' in answer ? { filename: 'map-screenshot-20260815-083000.png' } : {};
};

export const geoCommands = {
  createContext: async (_: string, context: GeoClientContext) => {
    await keep('context', undefined)(context);
    return context;
  },
  saveScreenshot: keep('screenshot', { filename: 'map-screenshot-20260815-083000.png' }),
  respondScreenshot: settled('screenshotAnswer'),
  respond: settled('answer'),
};
