/*
 * Makes SQLite refuse writes, first for want of space and then by a read-only setting, and checks
 * what the callers and the health check are told.
 */
import { sql } from 'kysely'
import { expect, inject, test } from 'vitest'
import { identityApp } from '../accounts/identity'
import { testHouse } from '../for-tests'
import { NEW_PROJECT } from '../pipeline/for-tests'
import { keepBriefly } from './passing'

test.skipIf(inject('postgres'))(
  'a full disk is named as the cause, and a server that can’t write says so',
  async () => {
    const { house, workspace, member } = await testHouse()
    const builder = await member(await workspace('Home'), 'product_builder')
    // SQLite doesn't go below the present size of the database, so this means that it can't grow
    // any further.
    await sql`pragma max_page_count = 1`.execute(house.db)
    // The write runs inside a transaction because the full disk ends that by itself. If the
    // rollback that follows were passed on, its own error would hide “disk is full”.
    const change = house.db
      .transaction()
      .execute(tx => keepBriefly({ ...house, db: tx as never }, 'large', '', 'x'.repeat(10_000_000), 1000))
    await expect(change).rejects.toThrow('disk is full')
    const project = { ...NEW_PROJECT, premise: 'x'.repeat(10_000) }
    expect(await builder('POST', '/projects', project)).toMatchObject({
      status: 500,
      error: { code: 'internal_error', message: expect.stringMatching(/disk .* is full/) },
    })

    const { house: other, app: full } = await testHouse()
    // Reading still works, so a health check that only read would answer 200 here.
    await sql`pragma query_only = on`.execute(other.db)
    expect((await full.request('/health')).status).toBe(503)
    const signIn = await identityApp(other).request('/accounts:signInWithPassword', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ email: 'ines@example.com', password: 'correct horse' }),
    })
    expect([signIn.status, await signIn.json()]).toMatchObject([
      500,
      { error: { message: 'INTERNAL_ERROR' } },
    ])
    await sql`pragma query_only = off`.execute(other.db)
    expect((await full.request('/health')).status).toBe(200)
  },
)
