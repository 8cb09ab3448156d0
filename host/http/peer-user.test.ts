/*
 * Parses single lines of the connection table and checks which users are found for one direction
 * of a connection.
 */
import { expect, test } from 'vitest';
import { listedUsers } from './peer-user.ts';

const CALLER_TO_HOST = '0100007F:B544 0100007F:10AE';

// A list with undefined is a matching socket whose inode is 0, so nobody owns it; a bare undefined
// means no entry under these ends.
test.each<[string, string, (number | undefined)[] | undefined]>([
  [
    'open',
    '   1: 0100007F:B544 0100007F:10AE 01 00000000:00000000 00:00000000 00000000  1000        0 9154 1 0000000041',
    [1000],
  ],
  // Recorded under Linux 6.1, where such a socket of any account looks like an open one of root.
  [
    'closed by its program before everything was sent',
    '   1: 0100007F:B544 0100007F:10AE 01 0026EDE0:00000000 01:00000012 00000000     0        0 0 3 000000004191d0a5 2',
    [undefined],
  ],
  [
    'between the same ends, but still opening through another network interface',
    '   1: 0100007F:B544 0100007F:10AE 02 00000001:00000000 01:00000012 00000000  1001        0 9155 1 0000000042',
    undefined,
  ],
  [
    "the host's own end",
    '   1: 0100007F:10AE 0100007F:B544 01 00000000:00000000 00:00000000 00000000  1000        0 9156 1 0000000043',
    undefined,
  ],
])('the user of a listed socket: %s', (_, line, users) => {
  expect(listedUsers(line).get(CALLER_TO_HOST)).toEqual(users);
});
