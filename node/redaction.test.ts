/*
 * Compares the whole result of `redactDiagnosticText` for texts with and without secrets, so
 * whatever surrounds a secret must come out unchanged. A second test feeds it huge texts, because
 * its time may grow only linearly.
 */
import { expect, test } from 'vitest';
import { redactDiagnosticText } from './redaction.ts';

/**
 * Stringifies twice, so the quotes around the inner value carry one backslash and a quote inside
 * that value carries three. The search for the closing quote has to tell them apart.
 */
const nested = (value: unknown) => JSON.stringify({ body: JSON.stringify(value) });

test.each([
  ['Authorization: Basic dTpw\nAccept: */*', 'Authorization: [REDACTED]\nAccept: */*'],
  ['sent with bearer abc.d~f+/= twice', 'sent with Bearer [REDACTED] twice'],
  [`curl -H 'Cookie: a="1 2"; b=3' https://host`, `curl -H 'Cookie: [REDACTED]' https://host`],
  [`{ user: 'me', password: 'x \\' y', port: 1 }`, `{ user: 'me', password: [REDACTED]', port: 1 }`],
  [`{ 'set-cookie': "it's; b=2", n: 1 }`, `{ 'set-cookie': "[REDACTED]", n: 1 }`],
  ['{"accessToken" : "a\\"b","key":"k","n":1}', '{"accessToken" : "[REDACTED]","key":"[REDACTED]","n":1}'],
  [nested({ secret: 'a"b\\', n: 1 }), nested({ secret: '[REDACTED]', n: 1 })],
  ['{"password":"the closing quote was cut', '{"password":"[REDACTED]'],
  ['MODEL_API_KEY=abc; cookieSecret=def', 'MODEL_API_KEY=[REDACTED]; cookieSecret=[REDACTED]'],
  ['https://host/?access_token=abc&page=2', 'https://host/?access_token=[REDACTED]&page=2'],
  ['no models for sk-live_1-x here', 'no models for [REDACTED] here'],
  ['key=abc, a monkey: 3, Unexpected token } at 5', 'key=abc, a monkey: 3, Unexpected token } at 5'],
])('redacts %j', (text, expected) => {
  expect(redactDiagnosticText(text)).toBe(expected);
});

test('a long text of nothing but beginnings of secrets takes no longer than any other', () => {
  for (const part of ['a-', 'token ', 'cookie\\', ' ', 'bearer;']) {
    // About a million repeats. No part completes a secret, so the length must stay the same, and a
    // search that rescans from each beginning would run into the time limit.
    const text = part.repeat(2 ** 20);
    expect(redactDiagnosticText(text).length).toBe(text.length);
  }
});
