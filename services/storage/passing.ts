// Small things that are over soon, where every server of an installation finds them: who is typing, which challenge was
// asked, how often somebody has guessed.

import type { House } from '../house'

/** Keeps a value for a while. One of the same name is replaced. */
export async function keepBriefly(
  house: House,
  place: string,
  name: string,
  value: unknown,
  lastsMs: number,
) {
  const kept = { value: JSON.stringify(value), until: house.now().getTime() + lastsMs }
  await house.db
    .insertInto('passing')
    .values({ place, name, ...kept })
    .onConflict(known => known.columns(['place', 'name']).doUpdateSet(kept))
    .execute()
  removeExpired(house)
}

/** Only the first who takes it gets it. */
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

/** Replaces a value by what follows from it. Null leaves it. Two who do so at once take turns. */
export async function updateKept<T>(
  house: House,
  place: string,
  name: string,
  next: (known: T | undefined) => { value: T; lastsMs: number } | null,
): Promise<void> {
  const now = house.now().getTime()
  await house.db.transaction().execute(async tx => {
    const row = await tx
      .insertInto('passing')
      .values({ place, name, value: 'null', until: 0 })
      // Changes nothing, but holds the row.
      .onConflict(known => known.columns(['place', 'name']).doUpdateSet({ name }))
      .returning(['value', 'until'])
      .executeTakeFirstOrThrow()
    const followed = next(row.until > now ? JSON.parse(row.value) : undefined)
    if (!followed) return
    await tx
      .updateTable('passing')
      .set({ value: JSON.stringify(followed.value), until: now + followed.lastsMs })
      .where('place', '=', place)
      .where('name', '=', name)
      .execute()
  })
  removeExpired(house)
}

const removeExpired = (house: House) =>
  house.inBackground(house.db.deleteFrom('passing').where('until', '<=', house.now().getTime()).execute())
