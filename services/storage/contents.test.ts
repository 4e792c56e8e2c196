import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testHouse } from '../testing'
import { offerUpload, readContent, storeText, takeOverContent } from './contents'

async function uploads() {
  const { house, app, clock, workspace } = await testHouse()
  const workspaceId = await workspace('Home')
  return {
    house,
    clock,
    workspaceId,
    files: () => readdirSync(join(house.folder, 'contents')),
    offer: (sizeBytes: number) => offerUpload(house, { workspaceId, contentType: 'image/png', sizeBytes }),
    send: (url: string, body: string | ReadableStream) =>
      app.request(url, { method: 'PUT', body, ...(typeof body !== 'string' && { duplex: 'half' }) }),
    takeOver: (id: string, by = workspaceId) =>
      house.db.transaction().execute(tx => takeOverContent(tx, by, id)),
  }
}

test('an upload address takes the announced bytes once, and the file then belongs to one owner', async () => {
  const { house, workspaceId, offer, send, takeOver } = await uploads()
  const ticket = await offer(5)
  await expect(takeOver(ticket.blobId)).rejects.toMatchObject({ code: 'validation_failed' })

  const both = await Promise.all([send(ticket.uploadUrl, 'bytes'), send(ticket.uploadUrl, 'other')])
  expect(both.map(response => response.status).sort()).toEqual([204, 404])
  const kept = both[0]?.ok ? 'bytes' : 'other'
  expect(await new Response(await readContent(house, ticket.blobId)).text()).toBe(kept)

  await expect(takeOver(ticket.blobId, 'wks_other')).rejects.toMatchObject({ code: 'validation_failed' })
  expect(await takeOver(ticket.blobId)).toMatchObject({ id: ticket.blobId, sizeBytes: 5 })
  await expect(takeOver(ticket.blobId)).rejects.toMatchObject({ code: 'validation_failed' })

  const text = await storeText(house, { workspaceId, contentType: 'text/plain', text: 'ünï' })
  expect(text).toMatchObject({ sizeBytes: 5 })
})

test('more or fewer bytes than announced leave nothing behind', async () => {
  const { offer, send, takeOver, files } = await uploads()
  const endless = new ReadableStream({ pull: controller => controller.enqueue(new Uint8Array(1000)) })
  for (const body of ['four', 'sixsix', '', endless]) {
    const ticket = await offer(5)
    expect((await send(ticket.uploadUrl, body)).status).toBe(400)
    await expect(takeOver(ticket.blobId)).rejects.toThrow()
  }
  expect(files()).toEqual([])
})

test('addresses expire, and files that nothing took over are removed', async () => {
  const { clock, offer, send, takeOver, files } = await uploads()
  const [late, left, kept] = [await offer(5), await offer(5), await offer(5)]
  await send(left.uploadUrl, 'bytes')
  await send(kept.uploadUrl, 'bytes')
  await takeOver(kept.blobId)
  clock.now = new Date(clock.now.getTime() + 31 * 60_000)
  expect((await send(late.uploadUrl, 'bytes')).status).toBe(404)
  expect(files().sort()).toEqual([left.blobId, kept.blobId].sort())
  clock.now = new Date(clock.now.getTime() + 24 * 60 * 60_000)
  await offer(1)
  expect(files()).toEqual([kept.blobId])
})
