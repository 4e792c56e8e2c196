/*
 * Gives `outdated` two images per version and a fixed time, and checks that both go together.
 */
import { expect, test } from 'vitest'
import { outdated } from './passed'

const DAY_MS = 86_400_000

test('the images of the last versions are kept, and those that somebody runs', () => {
  const now = Date.UTC(2026, 5, 1)
  const images = (days: number) =>
    ['shop', 'shop-worker'].map(name => ({
      image: `acme/${name}:v${days}-passed`,
      since: now - days * DAY_MS,
    }))
  const all = [31, 1, 2, 3, 4, 5, 6].flatMap(images)
  const names = (...days: number[]) => days.flatMap(images).map(({ image }) => image)
  // v1 to v5 fill the five places, so v6 goes by rank; below, v31 goes by age alone.
  expect(outdated(all, new Set(['v5']), now)).toEqual(names(6, 31))
  expect(outdated([1, 31].flatMap(images), new Set(), now)).toEqual(names(31))
})
