/*
 * Pins down how error texts and loosely typed runtime events become the few outcomes, retry
 * numbers and message queues that clients show. The tests pass plain values to the readers and
 * share no state. Several inputs carry two competing signs at once, so they fix the order of the
 * checks as well as the results.
 */
import { expect, test } from 'vitest';
import { isPiExtensionDialogRequest, parsePiMessageQueue } from './pi-rpc.ts';
import { classifyFailure, messageOutcome, retryState } from './run-feedback.ts';

// "429: context length exceeded" fits two rules and yields rate_limit because that rule runs
// first; likewise, the context rule precedes the one for 400. In E4010 no word boundary surrounds
// 401, and a line break parts "invalid" from "api key", so both fall through to provider.
test.each([
  ['HTTP 401 Unauthorized', 'authentication'],
  ['invalid x-api-key', 'authentication'],
  ['invalid\nmy api key', 'provider'],
  ['E4010', 'provider'],
  ['429: context length exceeded', 'rate_limit'],
  ['400: the context is over the window', 'context_limit'],
  ['400 status', 'invalid_request'],
  ['read ECONNRESET', 'network'],
  ['ETIMEDOUT', 'provider'],
  [undefined, 'provider'],
])('the error text %j belongs to the class %s', (text, expected) => {
  expect(classifyFailure(text)).toBe(expected);
});

test('the stop reason of a finished message determines its outcome before the error text does', () => {
  const assistant = (members: object) => messageOutcome({ role: 'assistant', ...members });
  expect(assistant({ stopReason: 'length', errorMessage: '401' })).toEqual({
    status: 'failed',
    reason: 'output_limit',
  });
  expect(assistant({ stopReason: 'aborted', errorMessage: '401' })).toEqual({ status: 'cancelled' });
  // A normal stop doesn't prove success: an error text that isn't empty still makes the message a
  // failure.
  expect(assistant({ stopReason: 'stop', errorMessage: '401' })).toEqual({
    status: 'failed',
    reason: 'authentication',
  });
  expect(assistant({ stopReason: 'stop', errorMessage: '' })).toBeUndefined();
  expect(messageOutcome({ role: 'user', stopReason: 'error' })).toBeUndefined();
});

test('the numbers of a retry are whole and limited', () => {
  expect(retryState({ attempt: 2.7, maxAttempts: 500, delayMs: -30, errorMessage: 'fetch failed' })).toEqual({
    attempt: 2,
    maxAttempts: 100,
    delayMs: 0,
    reason: 'network',
    errorMessage: 'fetch failed',
  });
  // A text isn't converted to a number, so '500' counts as 0.
  expect(retryState({ delayMs: '500' }).delayMs).toBe(0);
});

test('only dialogs wait for an answer, and only a complete queue replaces the queue', () => {
  expect(isPiExtensionDialogRequest({ type: 'extension_ui_request', method: 'confirm' })).toBe(true);
  expect(isPiExtensionDialogRequest({ type: 'extension_ui_request', method: 'notify' })).toBe(false);
  expect(isPiExtensionDialogRequest({ type: 'other', method: 'confirm' })).toBe(false);
  expect(parsePiMessageQueue({ steering: [], followUp: ['a'] })).toEqual({ steering: [], followUp: ['a'] });
  expect(parsePiMessageQueue({ steering: [1], followUp: [] })).toBeUndefined();
  expect(parsePiMessageQueue({ steering: [] })).toBeUndefined();
});
