import { Failure } from '../../node/failure.ts';

export const MAXIMUM_API_KEY_LENGTH = 20_000;
const HEADER_VALUE = /^[\t\x20-\x7e\x80-\xff]*$/;

/**
 * A key is sent in a header. One that can't be, for example because two lines were pasted, makes every later request
 * fail with a message that quotes it, which would then reach answers and logs.
 */
export function assertApiKey(key: string): void {
  if (key.length > MAXIMUM_API_KEY_LENGTH || !HEADER_VALUE.test(key)) throw new Failure('API Key 无效');
}
