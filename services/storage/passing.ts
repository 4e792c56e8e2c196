// Small values that are kept for a short while, where every server of an installation finds them: who is
// typing, which challenge a sign-in has to answer, how often somebody has guessed. `place` groups them, and
// `name` tells them apart within it.

import type { House } from '../house'

/** Keeps a value for a while, in place of an earlier one with the same name. */
export async function keepBriefly(
  house: House,
  place: string,
  name: string,
  value: unknown,
  lastsMs: number,
) {
  const content = { value: JSON.stringify(value), until: house.now().getTime() + lastsMs }
  await house.db
    .insertInto('passing')
    .values({ place, name, ...content })
    .onConflict(conflict => conflict.columns(['place', 'name']).doUpdateSet(content))
    .execute()
  removeExpired(house)
}

/** Removes a value and answers it: only the first who takes it gets it. */
export async function takeKept<T>(house: House, place: string, name: string): Promise<T | undefined> {
  const row = await house.db
    .deleteFrom('passing')
    .where('place', '=', place)
    .where('name', '=', name)
    .returning(['value', 'until'])
    .executeTakeFirst()
  return row && row.until > house.now().getTime() ? JSON.parse(row.value) : undefined
}

export const forgetKept = (house: House, place: string): Promise<unknown> =>
  house.db.deleteFrom('passing').where('place', '=', place).execute()

export async function keptIn<T>(house: House, place: string): Promise<{ name: string; value: T }[]> {
  const rows = await house.db
    .selectFrom('passing')
    .select(['name', 'value'])
    .where('place', '=', place)
    .where('until', '>', house.now().getTime())
    .execute()
  return rows.map(({ name, value }) => ({ name, value: JSON.parse(value) }))
}

/**
 * Replaces a value by what `next` makes of it. `next` gets undefined when there is no value, and answers null to change
 * nothing. Two that do so at once take turns.
 */
export async function updateKept<T>(
  house: House,
  place: string,
  name: string,
  next: (current: T | undefined) => { value: T; lastsMs: number } | null,
): Promise<void> {
  const now = house.now().getTime()
  await house.db.transaction().execute(async tx => {
    const row = await tx
      .insertInto('passing')
      .values({ place, name, value: 'null', until: 0 })
      // Changes nothing, but locks the row.
      .onConflict(conflict => conflict.columns(['place', 'name']).doUpdateSet({ name }))
      .returning(['value', 'until'])
      .executeTakeFirstOrThrow()
    const replacement = next(row.until > now ? JSON.parse(row.value) : undefined)
    if (!replacement) return
    await tx
      .updateTable('passing')
      .set({ value: JSON.stringify(replacement.value), until: now + replacement.lastsMs })
      .where('place', '=', place)
      .where('name', '=', name)
      .execute()
  })
  removeExpired(house)
}

const removeExpired = (house: House) =>
  house.inBackground(house.db.deleteFrom('passing').where('until', '<=', house.now().getTime()).execute())
