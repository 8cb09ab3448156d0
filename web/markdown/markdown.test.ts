import { expect, test } from 'vitest';
import { markdownChunks, renderMarkdown } from './markdown.ts';

const anchor = (address: string, text = address) => `<a href="${address}" target="_blank" rel="noopener">${text}</a>`;

test('a report shows images that are written as HTML, and no tags that only arrange them', () => {
  const html = renderMarkdown(
    '<div align="center">\n<img src="a b.png" alt="c" width="60%"/> `<img src="d">`\n</div>\n<font color=red>5</font> <p and q>',
    undefined,
    (path) => `https://h/${path}`,
  );
  expect(html).toBe(
    '<p><img src="https://h/a b.png" alt="c" class="inline-image"> <code>&lt;img src=&quot;d&quot;&gt;</code></p>' +
      '<p>5 &lt;p and q&gt;</p>',
  );
});

test('a report shows tables that are written as HTML, with their merged cells and captions', () => {
  const table =
    '<table border="1">\n<caption>Table 1</caption>\n<thead><tr><th colspan="2" onclick="x">a</th></tr></thead>\n' +
    '<tr>\n  <td rowspan=2>0.45**</td>\n  <td>**5** <script></td>\n</tr>\n</table> Source: b';
  expect(renderMarkdown(table, undefined, (path) => path)).toBe(
    '<p>Table 1</p><div class="table-wrapper"><table><tbody><tr><th colspan="2">a</th></tr>' +
      '<tr><td rowspan="2">0.45**</td><td><strong>5</strong> &lt;script&gt;</td></tr></tbody></table></div><p>Source: b</p>',
  );
});

test('the quotes of a report contain lists, headings and tables', () => {
  const html = renderMarkdown(
    '> ## a\n> 1. b\n>    - c\n> > d\n>\n> | e |\n> |---|\n> | 5 |',
    undefined,
    (path) => path,
  );
  expect(html).toBe(
    '<blockquote><h2>a</h2><ol><li>b<ul><li>c</li></ul></li></ol><blockquote><div>d</div></blockquote>' +
      '<div class="table-wrapper"><table><thead><tr><th style="text-align:left">e</th></tr></thead>' +
      '<tbody><tr><td style="text-align:left">5</td></tr></tbody></table></div></blockquote>',
  );
});

test.each([
  ['markup in the text stays text', '<b>x</b> & "y"', '<p>&lt;b&gt;x&lt;/b&gt; &amp; &quot;y&quot;</p>'],
  ['a link to a script leaves only its text', '[x](javascript:alert(1))', '<p>x</p>'],
  [
    'an address keeps its marks',
    'https://h/a_b_c.pdf __b__',
    `<p>${anchor('https://h/a_b_c.pdf')} <strong>b</strong></p>`,
  ],
  [
    'a Chinese address keeps its marks',
    '**见 https://h/报告_终_稿.pdf**。',
    `<p><strong>见 ${anchor('https://h/报告_终_稿.pdf')}</strong>。</p>`,
  ],
  [
    'a link target keeps its marks',
    '[_a_ b](https://h/*x*?a=1&b=_2_)',
    `<p>${anchor('https://h/*x*?a=1&amp;b=_2_', '<em>a</em> b')}</p>`,
  ],
  [
    'emphasis, nested and within Chinese text',
    '**!c** ***d*** ~~e~~ **f *g* _h_** 这是**重点：**内容 *_i_*',
    '<p><strong>!c</strong> <strong><em>d</em></strong> <del>e</del> <strong>f <em>g</em> <em>h</em></strong> 这是<strong>重点：</strong>内容 <em><em>i</em></em></p>',
  ],
  [
    'the full stop of a sentence is not part of an address',
    '**a https://h/a.b.** c https://h/?a=1.',
    `<p><strong>a ${anchor('https://h/a.b')}.</strong> c ${anchor('https://h/?a=1')}.</p>`,
  ],
  [
    'a title is not part of an address',
    '[a](https://h/b "c d") ![e](https://h/f.png \'g\')',
    `<p>${anchor('https://h/b', 'a')} <img src="https://h/f.png" alt="e" class="inline-image"></p>`,
  ],
  [
    'units in brackets',
    '![Flow [veh/h]](https://h/a.png) [b [c]](https://h/d)',
    `<p><img src="https://h/a.png" alt="Flow [veh/h]" class="inline-image"> ${anchor('https://h/d', 'b [c]')}</p>`,
  ],
  [
    'a line break in a table cell',
    '| a<br>b |\n|---|---|\n| `<br>`<br />c',
    '<div class="table-wrapper"><table><thead><tr><th style="text-align:left">a<br>b</th></tr></thead>' +
      '<tbody><tr><td style="text-align:left"><code>&lt;br&gt;</code><br>c</td></tr></tbody></table></div>',
  ],
  ['powers and indices', 'm<sup>2</sup>&nbsp;CO<SUB>2</SUB>', '<p>m<sup>2</sup>\xa0CO<sub>2</sub></p>'],
  [
    'bold text beside letters and slashes',
    '为**±45**km/h，LOS**C**级，**A1**/**B2**',
    '<p>为<strong>±45</strong>km/h，LOS<strong>C</strong>级，<strong>A1</strong>/<strong>B2</strong></p>',
  ],
  [
    'escaped and named characters, but not the names in a path',
    '\\* a\\_b \\[1\\] 5\\% &lt;b&gt; &deg; C:\\a\\_b\\_c',
    '<p>* a_b [1] 5% &lt;b&gt; &deg; C:\\a\\_b\\_c</p>',
  ],
  ['footnotes', '1,204[^1]\n[^1]: a', '<p>1,204<sup>[1]</sup></p><p><sup>[1]</sup>: a</p>'],
  ['code is left alone', '`[x](https://h) **y**`', '<p><code>[x](https://h) **y**</code></p>'],
  ['a linked address is one link', '[https://a](https://b)', `<p>${anchor('https://b', 'https://a')}</p>`],
  ['an address of an earlier version is refused', '[x](/api/files/raw?path=a)', '<p>x (旧资源链接不可用)</p>'],
  [
    'the text after a refused address stays',
    '见 http://localhost/api/file/raw?path=a_b_c，共三页',
    '<p>见 旧资源链接不可用，共三页</p>',
  ],
  [
    'an image from an earlier version is refused',
    '![x](http://127.0.0.1:1/api/file/raw?path=a)',
    '<p>x (旧资源链接不可用)</p>',
  ],
  [
    'an old address with a replacement opens',
    '[x](http://localhost/api/file/raw?path=%2Fa&b=1)',
    `<p>${anchor('https://host/new', 'x')}</p>`,
  ],
  [
    'markup never gets into an attribute',
    '![`a` "b](https://h/`c`.png)',
    '<p><img src="https://h/`c`.png" alt="`a` &quot;b" class="inline-image"></p>',
  ],
  ['placeholders can not be written', 'a\u00010\u0002 `b`', '<p>a0 <code>b</code></p>'],
])('%s', (_, markdown, html) => {
  const links = { 'http://localhost/api/file/raw?path=%2Fa&b=1': 'https://host/new' };
  expect(renderMarkdown(markdown, undefined, undefined, 'zh-CN', links)).toBe(html);
});

test.each([
  'road_network_v2.csv, MAX_SPEED 路网_终_稿',
  '__init__.py and __main__.py, self.__dict__',
  '3*4*5 = 60, 2*3 and 4*5, x**2 + y**2',
  '(v1+v2)*t*0.5 = 2*(a+b) + 3*(c+d)',
  'data/*.csv 和 logs/*.txt, counts_*.csv and roads_*.csv',
  'src/**/*.ts and lib/**/*.js, */5 * * * *',
  '85*, 90*; a * b * c',
  '*p=0.05, **p=0.01, ***p=0.001',
  '注：***、**、*分别表示在1%、5%、10%水平上显著',
  '0.45*/0.38**/0.2***',
  '车位数=面积*数量*系数',
])('names, formulas and patterns stay as written: %s', (text) => {
  expect(renderMarkdown(text)).toBe(`<p>${text}</p>`);
});

test.each([
  ['详见 ', 'https://example.com/report.pdf', '，共三页。'],
  ['(see ', 'https://h/A_(b)', '); '],
  ['“', 'https://h/a', '”说'],
  ['is it ', 'https://h/?a=1&amp;', '?!'],
])('an address in a sentence: %s%s%s', (before, address, after) => {
  expect(renderMarkdown(before + address.replace('&amp;', '&') + after)).toBe(
    `<p>${before}${anchor(address)}${after}</p>`,
  );
});

test('a fence can hold a shorter one', () => {
  const growing = '````md\n```js\nx\n```\ny';
  const code = '<pre><code>```js\nx\n```\ny</code></pre></div>';
  expect(renderMarkdown([growing, '````', '# e'].join('\n'))).toContain(`${code}<h1>e</h1>`);
  expect(markdownChunks(growing, true)).toEqual([[growing, '````'].join('\n')]);
});

test.each(['```c++', '  ``` c++', '```{c++, echo=FALSE}', '```c++ title="a.cpp"'])(
  'a fence may begin with %s',
  (opening) => {
    const growing = `a\n${opening}\n# b\n\nc_d_`;
    const text = `${growing}\n\`\`\`\n# e`;
    expect(renderMarkdown(text)).toContain('<span>c++</span></div><pre><code># b\n\nc_d_</code></pre></div><h1>e</h1>');
    expect(markdownChunks(text)).toEqual([text]);
    expect(markdownChunks(growing, true)).toEqual([`${growing}\n\`\`\``]);
  },
);

test.each([
  [
    'items',
    '- a\n+ [x] b\n  * c\n1. d',
    '<ul><li>a</li><li class="task-list-item"><label><input type="checkbox" disabled checked> b</label><ul><li>c</li></ul></li></ul><ol><li>d</li></ol>',
  ],
  [
    'lists within items',
    '1. a\n   1. b\n   2. c\n\t\t- d\n  3. e\n2. f',
    '<ol><li>a<ol><li>b</li><li>c<ul><li>d</li></ul></li><li>e</li></ol></li><li>f</li></ol>',
  ],
  [
    'lists whose items stand a little askew',
    '- a\n  - b\n   - c\n - d\n- e',
    '<ul><li>a<ul><li>b</li><li>c</li></ul></li><li>d</li><li>e</li></ul>',
  ],
  [
    'a list within an item, after an empty line',
    '1. a\n\n   - b\n\n2. c',
    '<ol><li>a</li></ol><ul style="margin-left:1.5em"><li>b</li></ul><ol start="2"><li>c</li></ol>',
  ],
  [
    'numbers that skip or go back, and one that is repeated',
    '2. a\n5. b\n5. c\n3. d',
    '<ol start="2"><li>a</li><li value="5">b</li><li>c</li><li value="3">d</li></ol>',
  ],
  [
    'German dates with the same day',
    '1. Januar\n1. April 2027\n1. August-Bebel-Straße',
    '<ol><li value="1">Januar</li><li value="1">April 2027</li><li>August-Bebel-Straße</li></ol>',
  ],
  [
    'numbers that continue after a text',
    '1. a\n\ntext\n2. b\n3. c',
    '<ol><li>a</li></ol><p>text</p><ol start="2"><li>b</li><li>c</li></ol>',
  ],
  [
    'a quote',
    '> a\n>\n> **b**\nc',
    '<blockquote><div>a</div><div><br></div><div><strong>b</strong></div></blockquote><p>c</p>',
  ],
  [
    'a quote of a named kind',
    '> [!NOTE]\n> a\n\n> [!WARNING]\n> 超载',
    '<blockquote><div><strong>Note</strong></div><div>a</div></blockquote>' +
      '<blockquote><div><strong>警告</strong></div><div>超载</div></blockquote>',
  ],
  ['headings and rules', '## a ##\n####### b\n---\n* * *\n # c', '<h2>a ##</h2><p>####### b</p><hr><hr><p> # c</p>'],
  [
    'a table without outer bars',
    'a | b\n--- | --:\n1 | 2\nc',
    '<div class="table-wrapper"><table><thead><tr><th style="text-align:left">a</th><th style="text-align:right">b</th></tr></thead>' +
      '<tbody><tr><td style="text-align:left">1</td><td style="text-align:right">2</td></tr></tbody></table></div><p>c</p>',
  ],
  [
    'a table',
    '| a | b | c |\n|:-:|--:|\n| 1 | **2** |\nend',
    '<div class="table-wrapper"><table><thead><tr><th style="text-align:center">a</th><th style="text-align:right">b</th><th style="text-align:left">c</th></tr></thead>' +
      '<tbody><tr><td style="text-align:center">1</td><td style="text-align:right"><strong>2</strong></td></tr></tbody></table></div><p>end</p>',
  ],
  [
    'bars in cells',
    '| a | b |\n|--|--|\n| `x|y` | 1\\|2 |\n| `p | q` |',
    '<div class="table-wrapper"><table><thead><tr><th style="text-align:left">a</th><th style="text-align:left">b</th></tr></thead>' +
      '<tbody><tr><td style="text-align:left"><code>x|y</code></td><td style="text-align:left">1|2</td></tr>' +
      '<tr><td style="text-align:left">`p</td><td style="text-align:left">q`</td></tr></tbody></table></div>',
  ],
  [
    'code, even inside a list',
    '1. a\n   ```js\n   if (a < b) {\n     c\n   ```',
    '<ol><li>a</li></ol><div class="code-block-wrapper"><div class="code-block-header"><span>js</span></div><pre><code>if (a &lt; b) {\n  c</code></pre></div>',
  ],
])('%s', (_, markdown, html) => {
  expect(renderMarkdown(markdown)).toBe(html);
});

test('an image resolver receives the target exactly as written', () => {
  const resolve = (target: string) => `https://files/${encodeURIComponent(target)}?a&b`;
  expect(renderMarkdown('![x](A&B_1_.png)', undefined, resolve)).toBe(
    '<p><img src="https://files/A%26B_1_.png?a&amp;b" alt="x" class="inline-image"></p>',
  );
});

test('evidence from one source shares a button, and unknown evidence is shown as unavailable', () => {
  const numbers = new Map([
    ['e_1', 3],
    ['e_2', 3],
  ]);
  expect(renderMarkdown('a[[cite:e_1, e_2]] [[cite:e_9]]', numbers, undefined, 'en-US')).toBe(
    '<p>a<span class="citation-group"><button type="button" class="citation-marker" data-citation-id="e_1" data-citation-ids="e_1,e_2" aria-label="View citation 3">[3]</button></span>' +
      ' <span class="citation-group"><span class="citation-unavailable">Citation unavailable</span></span></p>',
  );
  const beforeLoading = renderMarkdown('a[[cite:e_1]]', null, undefined, 'en-US');
  expect(beforeLoading).not.toContain('unavailable');
});

test('a text looks the same in chunks, and an unfinished code block counts as one', () => {
  const text = '# a\n\n1. b\n2. c\n \t\n> d\n\n```js\ne\n\nf\n```\n\n\n| g | h |\n|--|--|\n\n  i ```\n\nj\n``` k\n\n';
  const chunks = markdownChunks(text);
  expect(chunks).toHaveLength(6);
  expect(chunks.map((chunk) => renderMarkdown(chunk)).join('')).toBe(renderMarkdown(text));

  const growing = 'a\n\n```js\nb\n\n# c';
  expect(markdownChunks(growing, true)).toEqual(['a', '```js\nb\n\n# c\n```']);
  expect(markdownChunks('a\n```py', true)).toEqual(['a\n']);
});

test.each([')', '_', ']('])(
  'a model that repeats "%s" without end holds up nobody',
  (sign) => {
    expect(renderMarkdown(`http://a${sign.repeat(100_000)}`).length).toBeGreaterThan(100_000);
  },
  5_000,
);
