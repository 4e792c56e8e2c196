/*
 * Runs the way of a design from end to end, against a double of Pen.dev and a Git checkout:
 * scripts draw frames, readBack turns what is shown into an inventory, pictures and a `live` text,
 * and writeLive puts that text into the file. The tests hand `live` on from call to call
 * themselves, as a caller of withPen has to. What is shown, what is in the file and what is
 * committed may differ at each step, so the order of the steps matters.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { within } from '../../../core/time-limit'
import type { Screen, ScreensInventory } from '../screen-flow/records'
import {
  type OpenPen,
  openPenFile,
  PEN_FILE,
  type PenFile,
  penStatus,
  replacePenFile,
  THUMBS_DIR,
  withPen,
  writeLive,
} from '.'
import { ensurePenFile, restoreLive } from './file'
import { testPen } from './for-tests'

/**
 * Node id and name default to the id, so screen('tall') fits the frame of insert('tall').
 */
const screen = (id: string, nodeId = id, name = id): Screen => ({
  id,
  nodeId,
  name,
  purpose: '',
  features: [],
})
const inventory = (...screens: Screen[]): ScreensInventory => ({
  screens,
  flows: [],
  gaps: [],
  components: [],
  breakpoints: [],
})

/**
 * `more` is spread last, so it can override the defaults, as the name or the size.
 */
const insert = (id: string, more: object = {}) =>
  `Insert(null, ${JSON.stringify({ id, type: 'frame', name: id, x: 0, y: 0, width: 1440, height: 900, fill: '#FFFFFF', ...more })});`
const draw = (...frames: string[]) => `${frames.join('')} Print('PLOVIN:true')`

/**
 * Never opens the document: it rejects when design.pen isn't open already.
 */
const read = (file: PenFile, ...screens: Screen[]) =>
  withPen(file, { launch: false }, pen => pen.readBack(inventory(...screens)))
/**
 * Opens the document first where needed, starting Pen.dev if it is closed.
 */
const inPen = <T>(file: PenFile, use: (pen: OpenPen) => Promise<T>) => withPen(file, { launch: true }, use)

test('what Pen.dev shows becomes the file, with a picture of each screen', async () => {
  const { pen, project, file } = testPen()
  const said: string[] = []
  const options = {
    launch: true,
    say: (text: string) => said.push(text),
    // Goes into the same list as `say`, so that the order of both kinds of call can be checked.
    onReopened: (what: string) => said.push(`${what} anew`),
  }
  const first = await withPen(file(), options, async ({ execute, readBack }) => {
    // The metadata ties this frame to the screen `start`, whose node id `lost` and name fit no
    // frame.
    await execute(
      draw(insert('home', { metadata: { screen: 'start' } }), insert('tall', { width: 390, height: 17_000 })),
    )
    await execute(draw(insert('card', { name: 'Card', reusable: true })))
    return readBack(
      inventory(screen('start', 'lost', 'Start page'), screen('tall'), screen('card'), screen('gone')),
    )
  })
  expect(said).toEqual(['Opening design.pen in Pen.dev…', 'application anew', 'Waiting for Pen.dev…'])
  expect(first.inventory.components).toEqual(['Card'])
  // `card` is reusable, so it counts as a component and not as a screen. A screen without a frame
  // keeps the node id it had.
  expect(first.inventory.screens).toMatchObject([
    { id: 'start', nodeId: 'home', found: true, width: 1440, height: 900 },
    { id: 'tall', found: true, width: 390, height: 17_000 },
    { id: 'card', found: false, width: null },
    { id: 'gone', nodeId: 'gone', found: false },
  ])
  const thumbs = join(project.path, THUMBS_DIR)
  expect(readdirSync(thumbs).sort()).toEqual(['home.png', 'tall.png'])
  // The picture is scaled by two thirds: 1440 × 900 becomes 960 × 600.
  expect(await sharp(join(thumbs, 'home.png')).metadata()).toMatchObject({ width: 960, height: 600 })

  // The frames exist only in Pen.dev so far; the file is still the empty document it was opened
  // with.
  expect(first.live.saved).toBe(false)
  const kept = await writeLive(file(first.live), first.live)
  expect(JSON.parse(project.read(PEN_FILE)).children).toHaveLength(3)
  project.git('add', '--all')
  project.git('commit', '--quiet', '--message', 'Design')
  expect(await penStatus(project.path, kept.saved)).toMatchObject({ running: true, saved: true })

  await pen.change('Update("home", { name: "By hand" }); Delete("tall")')
  const second = await read(file(kept), screen('start', 'home'), screen('tall'))
  expect(second.live.saved).toBe(false)
  // The picture of `tall` goes when its frame is deleted.
  expect(readdirSync(thumbs)).toEqual(['home.png'])
  await writeLive(file(second.live), second.live)
  expect(project.read(PEN_FILE)).toContain('By hand')

  // Never saved in Pen.dev, and changed once more since.
  await pen.change('Update("home", { name: "Later" })')
  const third = await read(file(second.live), screen('start', 'home'))
  // While Pen.dev runs, restoreLive leaves the file alone and gives back the same object.
  expect(await restoreLive(file(third.live))).toBe(third.live)
  await pen.quit()
  // The file still says `By hand`. Opening the closed application calls restoreLive first, which
  // writes `Later` into the file before Pen.dev reads it.
  await inPen(file(third.live), async () => {})
  expect((await pen.shown()).document.children[0]).toMatchObject({ name: 'Later' })

  await pen.quit()
  // Now the file isn't the one that `third` was read beside. writeLive has to reject and
  // restoreLive has to do nothing, or the newer text would be lost.
  project.write(PEN_FILE, project.read(PEN_FILE).replace('Later', 'Saved since'))
  await expect(writeLive(file(third.live), third.live)).rejects.toThrow(
    'has changed since its screens were read',
  )
  await restoreLive(file(third.live))
  expect(project.read(PEN_FILE)).toContain('Saved since')
})

test('a frame that can’t be drawn only lacks its picture', async () => {
  const { project, file } = testPen()
  const broken = { children: [{ type: 'path', viewBox: 'none' }] }
  const size = { width: 1e9, height: 1e9 }
  // `home` comes last, so that the two failures before it would show if they stopped the drawing.
  const frames = [insert('broken', broken), insert('vast', size), insert('home')]
  await inPen(file(), ({ execute }) => execute(draw(...frames)))
  const { inventory } = await read(file(), screen('broken'), screen('vast'), screen('home'))
  expect(inventory.screens.map(({ found }) => found)).toEqual([true, true, true])
  expect(readdirSync(join(project.path, THUMBS_DIR))).toEqual(['home.png'])
})

test('a refusal is waited out, and isn’t taken for a closed application or another document', async () => {
  const { pen, file, folder } = testPen()
  const closed = { code: 'wrong_document', message: 'design.pen isn’t open in Pen.dev.' }
  // Pen.dev isn't running yet, so this rejects at once, without any waiting.
  await expect(read(file())).rejects.toMatchObject(closed)
  await inPen(file(), ({ execute }) => execute(draw(insert('home'))))
  pen.set({ refuseMs: 600_000 })
  const before = pen.calls().length
  const reading = read(file(), screen('home'))
  // The refusals may end only after the read has called Pen.dev, or else it might never meet one.
  // It then tries again after a pause of three seconds.
  await expect.poll(() => pen.calls().length).toBeGreaterThan(before)
  pen.set({})
  expect((await reading).inventory.screens[0]?.found).toBe(true)

  pen.set({ trouble: 'unreachable' })
  // Without the signal, this would go on trying for REFUSALS_MS, 75 seconds. The error has to be
  // that of stopping, not `unreachable`.
  const signal = within(1000)
  const stopped = { code: 'failed', message: 'Stopped.' }
  await expect(withPen(file(), { launch: false, signal }, async () => {})).rejects.toMatchObject(stopped)
  pen.set({})

  const copy = join(folder, 'copy.pen')
  // Pen.dev now shows the copy, which still has the project's mark, so only the path tells it from
  // design.pen.
  await pen.save(copy)
  await expect(read(file())).rejects.toMatchObject(closed)
  // Without the variable, the copy doesn't name the project any more either. Before it is opened,
  // the read is tried with no document open at all.
  writeFileSync(copy, '{"version":"2.20","children":[],"variables":{}}')
  await pen.closeDocument()
  await expect(read(file())).rejects.toMatchObject(closed)
  await pen.open(copy)
  await expect(read(file())).rejects.toMatchObject(closed)
})

test('somebody else’s newer design isn’t overwritten by an older one that is still open', async () => {
  const { pen, project, file, folder } = testPen()
  const push = async () => {
    project.git('add', '--all')
    project.git('commit', '--quiet', '--message', 'Design')
    project.git('push', '--quiet')
  }
  const { live } = await inPen(file(), async ({ execute, readBack }) => {
    await execute(draw(insert('home')))
    return readBack(inventory(screen('home')))
  })
  await writeLive(file(live), live)
  await push()
  // The user's own commit is what writeLive noted as written, so it doesn't count as a
  // colleague's.
  await read(file(), screen('home'))

  const ben = project.colleague()
  ben.git('config', 'user.name', 'Ben')
  ben.commit(PEN_FILE, ben.read(PEN_FILE).replace('#FFFFFF', '#BEBEBE'))
  ben.git('push', '--quiet')
  project.git('pull', '--quiet')
  const refused = 'Ben has changed design.pen. Save yours under another name, then open it again.'
  await expect(read(file(), screen('home'))).rejects.toThrow(refused)
  // Being allowed to open the document changes nothing: the refusal comes from the work itself, so
  // attach passes it on and withPen doesn't go on to reopen.
  await expect(inPen(file(), async () => {})).rejects.toThrow(refused)
  // Just saved, it is still the old one.
  const theirs = project.read(PEN_FILE)
  // The file now equals what Pen.dev shows, but no longer what is committed. That is why
  // requireNewest doesn't take the match as proof of the newest design.
  await pen.save()
  await expect(read(file(), screen('home'))).rejects.toThrow(refused)
  project.write(PEN_FILE, theirs)

  await pen.save(join(folder, 'mine.pen'))
  // Looks at what Pen.dev shows before anybody changes it, and notes it as opened. After the
  // change below, it would match no known version, and the read would be refused.
  await openPenFile(file())
  await expect.poll(async () => (await pen.shown()).path).toBe(join(project.path, PEN_FILE))
  await pen.change('Update("home", { name: "Together" })')
  const together = await read(file(), screen('home'))
  // Ben's colour shows that the change was made on top of his design.
  expect(String(Buffer.from(together.live.text))).toContain('#BEBEBE')
  await writeLive(file(together.live), together.live)
  await push()
  await read(file(), screen('home'))

  const imported = '{"version":"2.18","children":[{"id":"other","type":"frame"}]}'
  // A text that is no design leaves the file as it was.
  expect(await replacePenFile(file(), '[]')).toBe(false)
  expect(await replacePenFile(file(), imported)).toBe(true)
  await expect(inPen(file(), async () => {})).rejects.toThrow('still shows the earlier design.pen')
  // With the old document closed, withPen may open the file anew, and finds the import shown
  // there. `saved` is true, as nothing was changed since.
  await pen.closeDocument()
  const taken = await inPen(file(), ({ readBack }) => readBack(inventory(screen('other'))))
  expect(taken).toMatchObject({ inventory: { screens: [{ found: true }] }, live: { saved: true } })
})

test('neither links nor ids of a document lead out of the folder of pictures', async () => {
  const { project, file, folder } = testPen()
  const outside = join(folder, 'outside')
  mkdirSync(outside)
  writeFileSync(join(outside, 'diary.txt'), 'Mine')
  mkdirSync(join(project.path, '.vask/design'), { recursive: true })
  // This is a valid design, so following the link would mark it and change its text.
  writeFileSync(join(folder, 'private.pen'), '{"children":["secret"]}')
  symlinkSync(join(folder, 'private.pen'), join(project.path, PEN_FILE))
  const evil = '../../evil'
  await inPen(
    file(null, '{"children":[],"variables":{"a":{"type":"color","value":"#123456"}}}'),
    async ({ execute }) => {
      // As a file name, the second id would lead two folders up from the pictures.
      await execute(draw(insert('home'), insert(evil)))
    },
  )
  expect(readFileSync(join(folder, 'private.pen'), 'utf8')).toBe('{"children":["secret"]}')
  expect(project.read(PEN_FILE)).toContain('#123456')
  const { inventory: shown } = await read(file(), screen('home'), screen('evil', evil))
  // Both frames are found; the odd id only costs `evil` its picture.
  expect(shown.screens.map(({ found }) => found)).toEqual([true, true])
  const thumbs = join(project.path, THUMBS_DIR)
  expect(readdirSync(thumbs)).toEqual(['home.png'])

  rmSync(thumbs, { recursive: true })
  symlinkSync(outside, thumbs)
  await read(file(), screen('home'))
  // The link has given way to a real folder. Had it been followed, home.png would be in `outside`
  // as well.
  expect([readdirSync(thumbs), readdirSync(outside)]).toEqual([['home.png'], ['diary.txt']])
})

test('a document of many megabytes is read whole', async () => {
  const { pen, project, file } = testPen()
  // Eight characters repeated 1.5 million times make 12 million, and the two frames together hold
  // 24 million.
  const geometry = 'M0 0L9 9'.repeat(1_500_000)
  const path = { type: 'path', geometry, width: 9, height: 9 }
  const children = ['a', 'b'].map(id => ({ id, type: 'frame', children: [{ id: `${id}1`, ...path }] }))
  project.write(PEN_FILE, JSON.stringify({ version: '2.20', children }))
  const { live } = await inPen(file(), ({ readBack }) => readBack(inventory()))
  expect(live.text.length).toBeGreaterThan(24_000_000)
  expect(live.saved).toBe(true)
  expect(pen.calls().length).toBeGreaterThan(4)
})

test('a document that is being saved is waited for', async () => {
  const { project, file } = testPen()
  const whole = '{"children":[{"id":"home"}]}'
  // Cuts the text after `[{`, which is no JSON. The rest follows after 50 ms, well within the 500
  // ms that ensurePenFile waits before its second look.
  project.write(PEN_FILE, whole.slice(0, 14))
  setTimeout(() => project.write(PEN_FILE, whole), 50)
  await ensurePenFile(file())
  expect(project.read(PEN_FILE)).toContain('"home"')
  // This text stays broken, so the second look fails too, and the file isn't replaced by an empty
  // design.
  project.write(PEN_FILE, 'no design')
  await expect(ensurePenFile(file())).rejects.toThrow('isn’t a Pen.dev document')
})
