// All members of a workspace get the same lists of projects, and ask for them all the time. So such an
// answer is made once for each change of the projects, and not for each request. Every server looks for
// itself whether there was a change.

import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { sql } from 'kysely'
import type { House } from '../house'
import type { Request } from '../http/caller'
import type { Db } from '../storage/records'

const WORKSPACES_KEPT = 50

/** Keeps what `make` answers for a workspace, and calls it again only when the workspace's projects have changed. */
export function oncePerChange<T>(house: House, make: (workspaceId: string) => Promise<T>) {
  const answers = new Map<string, { version: number; value: Promise<T> }>()
  return async (workspaceId: string): Promise<T> => {
    const version = await versionOf(house.db, workspaceId)
    const earlier = answers.get(workspaceId)
    if (earlier?.version === version) return earlier.value

    const value = make(workspaceId)
    // Deleted first, so that it goes to the end of the map: the workspaces whose values
    // are oldest stand at the beginning.
    answers.delete(workspaceId)
    answers.set(workspaceId, { version, value })
    value.catch(() => answers.delete(workspaceId))
    const [oldest] = answers.keys()
    if (answers.size > WORKSPACES_KEPT && oldest !== undefined) answers.delete(oldest)
    return value
  }
}

/**
 * A number that grows with every change of the workspace's projects. Read it before the projects, so
 * that nothing older is ever kept under a newer number. Deleted projects count too: otherwise a new one
 * could bring back an earlier number.
 */
async function versionOf(db: Db, workspaceId: string): Promise<number> {
  const { changes } = await db
    .selectFrom('projects')
    .select(row => row.fn.sum<number | null>('changes').as('changes'))
    .where('workspace_id', '=', workspaceId)
    .executeTakeFirstOrThrow()
  return changes ?? 0
}

/** Call this after a change that lists of projects show, though the project itself stays as it is. */
export async function noteListChange(db: Db, projectId: string): Promise<void> {
  await db.updateTable('projects').set({ changes: sql`changes + 1` }).where('id', '=', projectId).execute()
}

/** Keeps what `make` answers for a workspace for so many ms. For what changes all the time. */
export function keptFor<T>(ms: number, make: (workspaceId: string) => Promise<T>) {
  const answers = new Map<string, Promise<T>>()
  return (workspaceId: string): Promise<T> => {
    const earlier = answers.get(workspaceId)
    if (earlier) return earlier
    const value = make(workspaceId)
    answers.set(workspaceId, value)
    const forget = () => answers.delete(workspaceId)
    value.catch(forget)
    setTimeout(forget, ms).unref()
    return value
  }
}

export const zip = promisify<string | Buffer, Buffer<ArrayBuffer>>(gzip)

export const acceptsZipped = (c: Request) => /\bgzip\b/.test(c.req.header('accept-encoding') ?? '')

/** Answers JSON that is ready to be sent. */
export const answerPrepared = (c: Request, bytes: Buffer<ArrayBuffer>, { isZipped }: { isZipped: boolean }) =>
  c.body(bytes, 200, {
    'content-type': 'application/json',
    vary: 'accept-encoding',
    ...(isZipped && { 'content-encoding': 'gzip' }),
  })

/** Prepares an answer that many people get. It is compressed for those who ask over a network. */
export async function preparedAnswer(house: House, data: unknown) {
  const text = Buffer.from(JSON.stringify({ data }))
  const zipped = house.embedded ? null : await zip(text)
  return (c: Request) =>
    zipped && acceptsZipped(c)
      ? answerPrepared(c, zipped, { isZipped: true })
      : answerPrepared(c, text, { isZipped: false })
}
