/*
 * Checks how points in any order are spread over consecutive days, and which dates get no such
 * axis.
 */
import { expect, test } from 'vitest';
import { daysOf, placedOn } from './chart-days.ts';

const series = {
  ...{ name: '', color: '', categories: [], places: [], hasLine: true, hasMarks: true, format: String },
  ...{ values: [60, 10, undefined, 40], labels: ['60', '10', '', '40'], gaps: new Set([2]) },
  pointColors: new Map([[0, '#c00000']]),
};

// The point without a value lies on June 2, and the next point on June 5 at index 4, so the gap
// moves to index 3.
test('points lie on their days, in any order, and a line is interrupted until the next one', () => {
  const days = daysOf([8, 1, 2, 5], (day) => `June ${day}`);
  expect(days && placedOn(days, series)).toMatchObject({
    categories: ['June 1', 'June 2', 'June 3', 'June 4', 'June 5', 'June 6', 'June 7', 'June 8'],
    values: [10, undefined, undefined, undefined, 40, undefined, undefined, 60],
    labels: ['10', '', '', '', '40', '', '', '60'],
    pointColors: new Map([[7, '#c00000']]),
    gaps: new Set([3]),
  });
});

// Steps of 28 days or more, equal days and NaN each rule out an axis of days.
test.each([
  ['months', [46_023, 46_054, 46_082]],
  ['hours of one day', [1.25, 1.5, 1.75]],
  ['unknown dates', [1, undefined, 3]],
])('an axis of %s has a place for each point only', (_, dates) => {
  expect(daysOf(dates, String)).toBeUndefined();
});
