import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { beforeAll, describe, expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ModelServer } from '../model-server/model-server.ts';
import { newPage } from '../support/browser.ts';
import { openSite, SITE_DRAWING } from '../support/drawn-site.ts';
import { eventually, type TestHost } from '../support/host.ts';
import { hasPythonLibraries } from '../support/python.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { enable, useTools, using } from '../support/tool-use.ts';

describe.skipIf(!hasPythonLibraries)('drawings on the canvas', () => {
  let server: ModelServer;
  let host: TestHost;
  beforeAll(async () => {
    ({ host, server } = await startScriptedHost());
  });

  test('what the user selects in a drawing goes to the agent, whose next revision appears in the same place', async () => {
    const talk = await openSite(host);
    await useTools(server, talk, [enable('com.orbanquel.cad'), ['cad_draw', SITE_DRAWING]]);

    const page = await newPage();
    await page.goto(host.url);
    await page.locator('.sidebar-conversation', { hasText: 'Junction 12' }).click();
    const panel = page.getByRole('tabpanel');
    const sheet = panel.getByRole('img', { name: 'CAD drawing' });
    await panel.getByRole('button', { name: 'Box select' }).click();
    // This waits until the panel has stopped moving.
    await sheet.hover();

    // However wide the panel is, it shows the whole drawing.
    const whole = await sheet.screenshot();
    const filesButton = page.getByRole('button', { name: 'Toggle files' });
    await filesButton.click();
    await panel.getByRole('button', { name: 'Fit drawing' }).click();
    await filesButton.click();
    await eventually('the whole drawing in the wide panel', async () => (await sheet.screenshot()).equals(whole));

    const { x = 0, y = 0, width = 0, height = 0 } = (await sheet.boundingBox()) ?? {};
    await page.mouse.move(x + 5, y + 5);
    await page.mouse.down();
    await page.mouse.move(x + width - 5, y + height - 5);
    await page.mouse.up();
    await panel.getByText('2 selected').waitFor();
    await panel.getByRole('button', { name: /^Layers/ }).click();
    // Invisible entities are no longer selected.
    await panel.getByRole('checkbox', { name: 'Show or hide layer AXIS' }).uncheck();
    await panel.getByText('1 selected').waitFor();
    await panel.getByRole('button', { name: 'Attach current Canvas' }).click();
    await panel.getByRole('button', { name: 'Attached' }).waitFor();
    const chip = page.locator('.content-chip', { hasText: '1 entity, KERB' });
    await chip.waitFor();

    // Graphics contexts are lost when a machine sleeps or a driver fails.
    const before = await sheet.screenshot();
    await sheet
      .locator('canvas')
      .first()
      .evaluate((canvas) => {
        const card = (canvas as HTMLCanvasElement).getContext('webgl2')?.getExtension('WEBGL_lose_context');
        // Only after everybody has been told of the loss.
        canvas.addEventListener('webglcontextlost', () => setTimeout(() => card?.restoreContext()), { once: true });
        card?.loseContext();
      });
    await eventually('the drawing as it was', async () => (await sheet.screenshot()).equals(before));

    let seen: JsonRecord = {};
    const label = { op: 'drawText', layer: 'NOTES', position: [0, 0], text: 'North arm', height: 2 };
    const steps = [
      ({ content }: JsonRecord) =>
        using(['cad_inspect', { contextId: /canvas_context_[\w-]+/.exec(String(content))?.[0] }]),
      ({ content }: JsonRecord) => {
        seen = JSON.parse(String(content)).result;
        const { fileId, revision: baseRevision, sha256: expectedSha256 } = seen.drawing as JsonRecord;
        const edit = { kind: 'edit', fileId, baseRevision, expectedSha256, operations: [label] };
        return using(['cad_draw', edit]);
      },
    ];
    server.play(({ messages }) => steps.shift()?.(messages.at(-1) ?? {}) ?? { text: 'Labelled.' });
    await page.getByRole('textbox').last().fill('Label this');
    await page.keyboard.press('Enter');
    await panel.getByText('Drawing updated to r2').waitFor();
    await page.getByRole('tab', { name: / · r2$/ }).waitFor();
    expect(seen.entities).toMatchObject([{ type: 'LWPOLYLINE', layer: 'KERB' }]);
    await panel.getByRole('button', { name: 'Layers 4/5' }).waitFor();
    await page.getByRole('article').locator(chip).waitFor();
    // Nothing is selected any more, and nothing of the new revision is attached.
    await panel.getByRole('button', { name: 'Attach current Canvas' }).waitFor();

    const parcel = [0, 'SOLID', 8, '0', 420, 0xffffcc, 10, 0, 20, 0, 11, 9, 21, 0, 12, 0, 22, 9, 13, 9, 23, 9];
    const lines = Array.from({ length: 900 }, (_, y) => [0, 'LINE', 420, 0xe6e6e6, 20, y, 11, 900, 21, y]);
    for (const [name, entities] of Object.entries({ parcel, lines: lines.flat() })) {
      const drawing = [0, 'SECTION', 2, 'ENTITIES', ...entities, 0, 'ENDSEC', 0, 'EOF'];
      writeFileSync(join(talk.directory, `${name}.dxf`), drawing.join('\n'));
    }
    writeFileSync(join(talk.directory, 'scan.dxf'), 'A picture');
    await filesButton.click();
    const files = page.locator('.file-dock');
    await files.getByRole('button', { name: 'scan.dxf' }).click();
    await files.getByRole('alert').getByText('scan.dxf is no DXF drawing.').waitFor();

    // Words on pale areas can be read.
    await files.getByRole('button', { name: 'parcel.dxf' }).click();
    await eventually('a pale parcel', async () => (await middleOf(page, await sheet.screenshot())) === '255,255,204');
    await files.getByRole('button', { name: 'lines.dxf' }).click();
    await eventually('pale lines', async () => (await middleOf(page, await sheet.screenshot())) === '207,207,207');
  });
});

/** Returns the colour in the middle of a picture. */
function middleOf(page: Page, picture: Buffer): Promise<string> {
  return page.evaluate(async (content) => {
    const image = new Image();
    image.src = `data:image/png;base64,${content}`;
    await image.decode();
    const context = new OffscreenCanvas(1, 1).getContext('2d');
    context?.drawImage(image, -image.width / 2, -image.height / 2);
    return String(context?.getImageData(0, 0, 1, 1).data.subarray(0, 3));
  }, picture.toString('base64'));
}
