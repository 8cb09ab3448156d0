import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import { createConversation, openConversation, type Talk } from './conversations.ts';
import type { TestHost } from './host.ts';

const line = (kind: string, coordinates: number[][]) => ({
  type: 'Feature',
  properties: { kind },
  geometry: { type: 'LineString', coordinates },
});
const SITE = {
  type: 'FeatureCollection',
  features: [
    line('kerb', [
      [116.3, 39.9],
      [116.301, 39.9],
      [116.301, 39.901],
      [116.3, 39.9],
    ]),
    line('axis', [
      [116.3, 39.901],
      [116.3004, 39.9006],
    ]),
  ],
};

/** Opens a conversation with a site to draw, which has a kerb and an axis. */
export async function openSite(host: TestHost): Promise<Talk> {
  const profile = defaultSessionProfile([{ id: 'com.orbanquel.cad', version: '1.0.0' }]);
  const talk = await openConversation(host, await createConversation(host, { profile }));
  writeFileSync(join(talk.directory, 'site.geojson'), JSON.stringify(SITE));
  return talk;
}

/** The agent's input to `cad_draw` for this site. */
export const SITE_DRAWING = {
  kind: 'from-geojson',
  title: 'Junction 12',
  sourcePath: 'site.geojson',
  sourceCrs: 'EPSG:4326',
  target: { kind: 'epsg', code: 'EPSG:4549' },
  layerKey: 'kind',
  layerMap: { kerb: 'KERB', axis: 'AXIS' },
};
