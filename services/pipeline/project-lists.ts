// What all members of a workspace get alike, and ask for all the time, is made once for each change of its projects and
// not for each request. Every server looks for itself whether there was one.

import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { sql } from 'kysely'
import type { House } from '../house'
import type { Request } from '../http/caller'
import type { Db } from '../storage/records'

const WORKSPACES_KEPT = 50

/** `make` is called when the workspace's projects have changed since the last time. */
export function oncePerChange<T>(house: House, make: (workspaceId: string) => Promise<T>) {
  const made = new Map<string, { version: number; value: Promise<T> }>()
  return async (workspaceId: string): Promise<T> => {
    const version = await versionOf(house.db, workspaceId)
    const known = made.get(workspaceId)
    if (known?.version === version) return known.value
    const value = make(workspaceId)
    made.delete(workspaceId)
    made.set(workspaceId, { version, value })
    value.catch(() => made.delete(workspaceId))
    const [oldest] = made.keys()
    if (made.size > WORKSPACES_KEPT && oldest !== undefined) made.delete(oldest)
    return value
  }
}

/**
 * Read before what it stands for, so that nothing older is ever kept under it. It only ever grows, since deleted projects
 * count too: a new one can't take the place of one that is gone.
 */
async function versionOf(db: Db, workspaceId: string): Promise<number> {
  const { changes } = await db
    .selectFrom('projects')
    .select(row => row.fn.sum<number | null>('changes').as('changes'))
    .where('workspace_id', '=', workspaceId)
    .executeTakeFirstOrThrow()
  return changes ?? 0
}

/** For a change that the lists tell of, though the project itself stays as it is. */
export async function noteListChange(db: Db, projectId: string): Promise<void> {
  await db.updateTable('projects').set({ changes: sql`changes + 1` }).where('id', '=', projectId).execute()
}

/** The same for what changes all the time: nobody gets anything older than this. */
export function keptFor<T>(ms: number, make: (workspaceId: string) => Promise<T>) {
  const made = new Map<string, Promise<T>>()
  return (workspaceId: string): Promise<T> => {
    const known = made.get(workspaceId)
    if (known) return known
    const value = make(workspaceId)
    made.set(workspaceId, value)
    const forget = () => made.delete(workspaceId)
    value.catch(forget)
    setTimeout(forget, ms).unref()
    return value
  }
}

export const zip = promisify<string | Buffer, Buffer<ArrayBuffer>>(gzip)

export const acceptsZipped = (c: Request) => /\bgzip\b/.test(c.req.header('accept-encoding') ?? '')

/** Answers JSON that is ready to be sent, `zipped` or not. */
export const answerPrepared = (c: Request, bytes: Buffer<ArrayBuffer>, zipped: boolean) =>
  c.body(bytes, 200, {
    'content-type': 'application/json',
    vary: 'accept-encoding',
    ...(zipped && { 'content-encoding': 'gzip' }),
  })

/** An answer that many get. It is compressed for those who come over a network. */
export async function preparedAnswer(house: House, data: unknown) {
  const text = Buffer.from(JSON.stringify({ data }))
  const zipped = house.embedded ? null : await zip(text)
  return (c: Request) =>
    zipped && acceptsZipped(c) ? answerPrepared(c, zipped, true) : answerPrepared(c, text, false)
}
