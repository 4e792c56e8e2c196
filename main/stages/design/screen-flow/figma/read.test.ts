/*
 * Checks how Figma's status becomes a verdict on whether it can be read, and how the screens of an
 * inventory are read into a checkout's folder of pictures. The verdicts are plain calls on a
 * status object. The other tests start a server with a scripted answer for each node, read through
 * it, then compare the sizes returned and the files left behind. A picture planted beforehand
 * shows whether the folder was replaced or left alone.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { type FigmaFrame, startFigma } from '../../../../../test/doubles/figma'
import { OS } from '../../../../core/platform'
import { testTools } from '../../../../integrations/for-tests'
import type { ScreensInventory } from '../records'
import { readinessOf, readScreens, thumbFile } from './read'

const picture = (width: number, height: number): Promise<Buffer> =>
  sharp({ create: { width, height, channels: 3, background: '#1D4ED8' } })
    .png()
    .toBuffer()

const THUMBS = '.vask/design/thumbs'

async function opened(frames: Record<string, FigmaFrame>) {
  const checkout = testTools().folder
  mkdirSync(join(checkout, THUMBS), { recursive: true })
  writeFileSync(join(checkout, THUMBS, 'old.png'), 'old')
  const figma = await startFigma(frames)
  onTestFinished(() => figma.close())
  // Each screen is cut down to four values, so a doubt that readScreens adds isn't compared here.
  const read = (nodes: string[], limits = {}) =>
    readScreens(figma.url, checkout, inventory(nodes), limits).then(({ screens }) =>
      screens.map(({ nodeId, found, width, height }) => [nodeId, found, width, height]),
    )
  return { figma, checkout, read, thumbs: () => readdirSync(join(checkout, THUMBS)).sort() }
}

/**
 * Ids come from the position, so one node can be listed for two screens.
 */
const inventory = (nodes: string[]): ScreensInventory => ({
  screens: nodes.map((nodeId, at) => ({ id: `s${at}`, nodeId, name: 'A', purpose: '', features: [] })),
  flows: [],
  gaps: [],
  components: [],
  breakpoints: [],
})

const app = {
  name: 'Figma',
  installed: true,
  running: true,
  version: null,
  path: null,
  document: null,
  account: null,
  downloadUrl: '',
}
const status = (more: object, ...names: string[]) => ({
  app,
  error: null,
  authorized: true,
  serverUrl: 'http://127.0.0.1:3845/mcp',
  tools: names.map(name => ({ name, description: null })),
  ...more,
})

// Several cases break more than one condition and so fix the order of the checks: not installed
// wins over an error, and both an error and a closed application win over missing authorization.
test.each([
  [{ app: { ...app, installed: false }, error: 'x' }, `Figma isn’t installed on ${OS.thisDevice}.`],
  [{ error: 'Another program answers there.', authorized: false }, 'Another program answers there.'],
  [{ app: { ...app, running: false }, authorized: false }, 'Open the file in Figma’s desktop app.'],
  [{ authorized: false }, 'Turn on Figma’s desktop MCP server (Dev Mode → “Enable desktop MCP server”).'],
  [{}, 'Figma’s MCP server has no get_metadata tool. Update Figma.'],
])('%j can’t be read', (more, reason) =>
  expect(readinessOf(status(more, 'get_screenshot', 'whoami'))).toEqual({ ok: false, reason }),
)

test('an agent may only read', () =>
  expect(readinessOf(status({}, 'get_metadata', 'create_frame', 'whoami'))).toMatchObject({
    ok: true,
    read: ['get_metadata', 'whoami'],
    blocked: ['create_frame'],
  }))

test('each screen gets a small picture and the size that Figma has drawn it in', async () => {
  const { checkout, read, thumbs } = await opened({
    '1:2': await picture(1440, 900),
    'I3:4;5:6': await picture(390, 844),
    '1:7': { says: 'Rate limit exceeded' },
    '1:8': Buffer.from('GIF89a'),
  })
  // An error counts as "not found" only when its text says so: the rate limit leaves 1:7 found
  // without a picture, as does the unusable image of 1:8. The repeated 1:2 is asked for once, and
  // both its entries get the size.
  expect(await read(['1:2', 'I3:4;5:6', '1:7', '1:8', '1:9', '1:2'])).toEqual([
    ['1:2', true, 1440, 900],
    ['I3:4;5:6', true, 390, 844],
    ['1:7', true, null, null],
    ['1:8', true, null, null],
    ['1:9', false, null, null],
    ['1:2', true, 1440, 900],
  ])
  expect(thumbs()).toEqual(['1_2.png', 'I3_4_5_6.png'])
  const small = readFileSync(join(checkout, THUMBS, thumbFile('1:2')))
  // The file is scaled down, 900 × 960 / 1440 = 600, while the screen keeps the size 1440 × 900.
  expect(await sharp(small).metadata()).toMatchObject({ width: 960, height: 600 })
  // In a PNG, the colour type follows 8 bytes of signature, 8 of chunk header, 8 of width and
  // height, and 1 of bit depth.
  const colorType = small[25]
  expect(colorType, 'It has a palette.').toBe(3)
})

const GONE = /^Figma stopped answering while its screens were read\. /

test('the old pictures stay when Figma is closed meanwhile, or stops answering', async () => {
  const shot = await picture(10, 10)
  const closed = await opened({ '1:1': shot, '1:2': 'silent' })
  closed.figma.onAsked('1:2', () => void closed.figma.close())
  await expect(closed.read(['1:1', '1:2', '1:3'])).rejects.toThrow(GONE)
  expect(closed.thumbs()).toEqual(['old.png'])

  const silent = await opened({ '1:1': 'silent', '1:2': shot, '1:3': 'silent', '1:4': 'silent' })
  // The answer for 1:2 resets the count of timeouts, so only 1:3 and 1:4 make two in a row, and
  // 1:5 is never asked for.
  await expect(silent.read(['1:1', '1:2', '1:3', '1:4', '1:5'], { timeoutMs: 300 })).rejects.toThrow(GONE)
  expect(silent.figma.askedFrames).toEqual(['1:1', '1:2', '1:3', '1:4'])
  expect(silent.thumbs()).toEqual(['old.png'])
  expect(await silent.read(['1:1', '1:2'], { timeoutMs: 300 })).toEqual([
    ['1:1', true, null, null],
    ['1:2', true, 10, 10],
  ])
  await silent.figma.close()
  await expect(silent.read(['1:2'])).rejects.toThrow('Couldn’t reach the MCP server')
})

test('it can be stopped, and writes nothing through a link', async () => {
  const { figma, checkout, read, thumbs } = await opened({ '1:1': 'silent', '1:2': await picture(10, 10) })
  const stop = new AbortController()
  figma.onAsked('1:1', () => stop.abort(new Error('Stopped.')))
  // The caller's own reason must come through unchanged, not as a sentence about Figma.
  await expect(read(['1:1', '1:2'], { signal: stop.signal })).rejects.toThrow(/^Stopped\.$/)
  expect(thumbs()).toEqual(['old.png'])

  const outside = join(checkout, 'outside')
  mkdirSync(outside)
  writeFileSync(join(outside, 'letter.txt'), 'Dear')
  rmSync(join(checkout, THUMBS), { recursive: true })
  symlinkSync(outside, join(checkout, THUMBS))
  expect(await read(['1:2'])).toEqual([['1:2', true, 10, 10]])
  // Listing follows links, so letter.txt would show up here if the link were still in place.
  expect(thumbs()).toEqual(['1_2.png'])
  expect(readdirSync(outside)).toEqual(['letter.txt'])
})
