import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, inject, test } from 'vitest'
import { testHouse } from '../for-tests'
import type { House } from '../house'
import { offerUpload, readContent, storeText, takeOverContent } from './contents'
import { moveFilesToDatabase } from './files'

async function uploads() {
  const { house, otherServer, app, clock, workspace } = await testHouse()
  const workspaceId = await workspace('Home')
  return {
    house,
    otherServer: await otherServer(),
    clock,
    workspaceId,
    files: async () => {
      const pieces = await house.db.selectFrom('pieces').select('content_id').execute()
      const folder = join(house.folder, 'contents')
      return [...pieces.map(piece => piece.content_id), ...(existsSync(folder) ? readdirSync(folder) : [])]
    },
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
  const endless = new ReadableStream({
    async pull(controller) {
      // The sender has to hear the answer meanwhile.
      await nextTurn()
      controller.enqueue(new Uint8Array(1000))
    },
  })
  for (const body of ['four', 'sixsix', '', endless]) {
    const ticket = await offer(5)
    expect((await send(ticket.uploadUrl, body)).status).toBe(400)
    await expect(takeOver(ticket.blobId)).rejects.toThrow()
  }
  expect(await files()).toEqual([])
})

test('addresses expire, and files that nothing took over are removed', async () => {
  const { clock, offer, send, takeOver, files } = await uploads()
  const late = await offer(5)
  const left = await offer(5)
  const kept = await offer(5)
  await send(left.uploadUrl, 'bytes')
  await send(kept.uploadUrl, 'bytes')
  await takeOver(kept.blobId)
  clock.now = new Date(clock.now.getTime() + 31 * 60_000)
  expect((await send(late.uploadUrl, 'bytes')).status).toBe(404)
  expect((await files()).sort()).toEqual([left.blobId, kept.blobId].sort())
  clock.now = new Date(clock.now.getTime() + 24 * 60 * 60_000)
  await offer(1)
  expect(await files()).toEqual([kept.blobId])
})

test('a large file comes back from every server as it was', async () => {
  const { house, otherServer, workspaceId } = await uploads()
  const text = Array.from({ length: 300_000 }, (_, at) => `${at} ü\n`).join('')
  for (const written of [text, '']) {
    const { id } = await storeText(house, { workspaceId, contentType: 'text/plain', text: written })
    for (const server of [house, otherServer]) {
      expect((await new Response(await readContent(server, id)).text()) === written).toBe(true)
    }
  }
})

test.runIf(inject('postgres'))('the files of a server that was alone become everybody’s', async () => {
  const { house, otherServer, workspaceId, files } = await uploads()
  const { id } = await storeText(house, { workspaceId, contentType: 'text/plain', text: 'From before' })
  await house.db.deleteFrom('pieces').execute()
  const folder = join(house.folder, 'contents')
  mkdirSync(folder)
  for (const name of [id, 'blob_elsewhere']) writeFileSync(join(folder, name), 'From before')
  const read = async (server: House) => new Response(await readContent(server, id)).text()
  expect(await read(house)).toBe('From before')
  await moveFilesToDatabase(house, new AbortController().signal)
  expect(await read(otherServer)).toBe('From before')
  // The files of another database stay: it may be in use again.
  expect(await files()).toEqual([id, 'blob_elsewhere'])
})
