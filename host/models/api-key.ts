import { Failure } from '../../node/failure.ts';

export const MAXIMUM_API_KEY_LENGTH = 20_000;
const HEADER_VALUE = /^[\t\x20-\x7e\x80-\xff]*$/;

/**
 * A key travels in a header. One that can't, such as two lines pasted at once, makes every later request fail with a
 * message that quotes it, and so would end up in answers and logs.
 */
export function assertApiKey(key: string): void {
  if (key.length > MAXIMUM_API_KEY_LENGTH || !HEADER_VALUE.test(key)) throw new Failure('API Key 无效');
}
