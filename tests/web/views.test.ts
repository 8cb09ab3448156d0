import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { newPage } from '../support/browser.ts';
import { trialAddress } from '../support/trial.ts';

async function open(piece: string): Promise<Page> {
  const page = await newPage();
  await page.goto(trialAddress(`piece=${piece}`));
  return page;
}

test('a list in a dialog handles Escape itself, and can be used with the keyboard', async () => {
  const page = await open('select');
  const trigger = page.getByRole('button', { name: '模型' });
  await page.getByRole('option', { name: 'Model 5' }).and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('listbox').waitFor({ state: 'detached' });
  expect(await page.getByRole('dialog').count()).toBe(1);

  await trigger.and(page.locator(':focus')).press('ArrowDown');
  await page.getByRole('option', { name: 'Model 5' }).and(page.locator(':focus')).press('ArrowDown');
  await page.keyboard.press('Enter');
  await trigger.and(page.locator(':focus')).waitFor();
  expect(await trigger.textContent()).toContain('Model 6');

  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

test('the focus returns to the citation that was opened, although its message was drawn again', async () => {
  const page = await open('message');
  await page.getByRole('button', { name: '查看引用 2' }).press('Enter');
  await page.getByRole('heading', { name: 'detector_0815.csv' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '查看引用 2' }).and(page.locator(':focus')).waitFor();
});

test("code in an answer is coloured, and HTML in its text doesn't become an element", async () => {
  const page = await open('markdown');
  await page.locator('pre code').getByText('return', { exact: true }).waitFor();
  await page.getByText('<img src=x onerror=alert(1)>').waitFor();
  expect(await page.locator('.markdown img').count()).toBe(0);
  expect(
    await page.locator('.markdown a').evaluateAll((links) => links.map((link) => link.getAttribute('href'))),
  ).toEqual(['https://example.com/reports/a_b_c.pdf', 'https://example.com/x_y_z']);
});

const GROWING = `# 延误 *a* \`b\`
first line of **three** with [*a* link](https://h/a_b)
| not a table |
- item one
- [x] done
  * inner
1. one
2. two [[cite:e_1, e_2]]
> quoted
> more
after
| a | b | c |
|:-:|--:|--|
| 1 | **2** | \`x|y\` |
| 3 | 4 |
| - | - | - |
text \`\`\`js
x
\`\`\` on
\`\`\`py
# no heading

| a | b |
|--|--|
\`\`\`
- x
---
7. seven
3. three
3. four
 9. nine
10. ten

| d | e |
--|--
| 5 | 6 |

> a *quote*
>
> alone
>

  - a
  - b

\`\`\`\`md
\`\`\`js
x
\`\`\`

y
\`\`\`\`
3. three
![p](https://other/p.png) end`;

test.each([
  ['LF', GROWING],
  ['CR LF', GROWING.replaceAll('\n', '\r\n')],
])('a growing text with %s looks the same as when it is drawn at once, and keeps a selection', async (_, text) => {
  const page = await open('markdown');
  const script = `import('/tests/web/trial/growing-text.ts').then((module) => module.growthFaults(${JSON.stringify(text)}))`;
  expect(await page.evaluate(script)).toEqual({ faults: [], selected: '延误' });
});

test('the canvas can be used with the keyboard, and mentions an attachment only where it was made', async () => {
  const page = await open('canvas');
  const attach = page.locator('.canvas-header .ui-button');
  const attached = '已附加';
  await attach.click();
  await page.setViewportSize({ width: 480, height: 640 });
  await page.getByRole('tab', { name: 'detector_0815.csv' }).press('ArrowRight');
  await page.getByRole('tab', { name: 'Signal plans', selected: true }).and(page.locator(':focus')).waitFor();
  const closing = page.locator('.canvas-tab[data-active="true"] > .mini-button');
  const hidden = () =>
    closing.evaluate((button) => {
      const edge = button.closest('.canvas-tabs')?.getBoundingClientRect().right ?? 0;
      return button.getBoundingClientRect().right > edge;
    });
  await expect.poll(hidden).toBe(false);
  await page.getByRole('button', { name: 'Answer' }).click();
  expect(await attach.textContent()).not.toBe(attached);

  await attach.click();
  await page.getByRole('button', { name: 'Answer' }).click();
  await attach.getByText(attached).waitFor();
});
