/*
 * Runs the same design tasks twice, first in this thread and then in the built worker, and expects
 * equal results. The path set by `setDesignWorker` is shared state, so the order of the two runs
 * matters.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { ensureBuild } from '../../../../scripts/prepare.mjs'
import { setDesignWorker, workOnDesign } from './apart'

/**
 * The copy has a buffer to itself, which `workOnDesign` can hand over to the thread.
 */
const bytes = (text: string) => new Uint8Array(Buffer.from(text))

const inWords = (given: { text?: Uint8Array } | null) => ({
  ...given,
  text: given?.text && String(Buffer.from(given.text)),
})

afterEach(() => setDesignWorker(null))

test('the built thread reads, compares and writes a large design while this one goes on', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'design-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const place = join(folder, 'design.pen')
  // About 1.3 million bytes, well over the 524,288 above which a thread is used.
  const node = JSON.stringify({ id: 'a', children: Array.from({ length: 100_000 }, (_, id) => ({ id })) })
  const file = JSON.stringify({ version: '2.20', children: [JSON.parse(node)] })
  // Made anew for each call, since bytes that went to a thread can't be used again.
  const shown = () => ({ nodes: [bytes(node)] })
  const work = async () => {
    const live = await workOnDesign('readShown', shown(), bytes(file))
    const written = await workOnDesign('write', live, bytes(file), place)
    const other = await workOnDesign(
      'write',
      { ...live, text: bytes(String(Buffer.from(live.text)).replace('2.20', '2.21')) },
      bytes(file),
      place,
    )
    const isShown = await workOnDesign('isShown', shown(), bytes(file))
    return [...[live, written, other].map(inWords), isShown, readFileSync(place, 'utf8')]
  }
  const here = await work()
  expect(here[0]).toMatchObject({ saved: true })
  setDesignWorker(join(ensureBuild(), 'main'))
  // The timer only fires while this thread is free, so work done here would hold the count down.
  let turns = 0
  const watch = setInterval(() => turns++, 1)
  expect(await work()).toEqual(here)
  clearInterval(watch)
  expect(turns).toBeGreaterThan(10)
  await expect(workOnDesign('readShown', { nodes: [bytes(`${node}]`)] }, null)).rejects.toThrow(/JSON/)
})

test('without its program, the same is done here', async () => {
  setDesignWorker('/a/build/that/is/gone')
  // The 600,000 letters pass the size limit, so only the missing program keeps the work here.
  expect(await workOnDesign('countNodes', bytes(`{"children":[1,"${'x'.repeat(600_000)}"]}`))).toBe(2)
})
