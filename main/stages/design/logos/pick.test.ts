/*
 * Runs `pickLogo` on real files, with a fake shell in place of the real one. Each pick takes its
 * path from the shell's queue of answers, which is filled just before the call. The folder, the
 * shell and its queue are shared by the whole file, so an answer left unused would reach a later
 * test.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, expect, test } from 'vitest'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { setShell } from '../../../core/shell'
import { sanitizeSvg } from './clean'
import { pickedLogo, pickLogo } from './pick'

const folder = mkdtempSync(join(tmpdir(), 'logos-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))
const shell = fakeShell(folder)
setShell(shell)
const window = shell.windows.create()

const SVG = '<svg viewBox="0 0 9 9"><path fill="#14213d" d="M0 0h9v9z"/></svg>'

function pick(name: string, content: string | Uint8Array) {
  const path = join(folder, name)
  writeFileSync(path, content)
  shell.answers.push([path])
  return pickLogo(window)
}

/**
 * The file's length in bytes, too, since all its characters are ASCII. Spaces after the closing
 * tag leave the drawing as it is.
 */
const padded = (length: number) => SVG + ' '.repeat(length - SVG.length)

test('an SVG is cleaned, and kept as it was picked', async () => {
  // This is exactly the largest size allowed for an SVG. The capitals in the extension must not
  // matter.
  const picked = await pick('Shop.SVG', padded(1_000_000))
  if (!picked.ok || !picked.data) throw new Error('Not picked.')
  const { token, logo } = picked.data
  expect(logo).toEqual({
    fileName: 'Shop.SVG',
    svg: `${SVG.replace('<svg ', '<svg xmlns="http://www.w3.org/2000/svg" ')}\n`,
    colors: ['#14213D'],
    from: 'svg',
  })
  // The stored bytes still have the padding that the cleaned SVG has lost.
  expect(pickedLogo(token)).toMatchObject({ logo, ext: '.svg', bytes: { length: 1_000_000 } })
  // After nine other picks the token is still found, after the tenth it is gone. Looking it up in
  // between doesn't keep it.
  for (let i = 0; i < 10; i++) {
    expect(pickedLogo(token)).not.toBeNull()
    await pick('next.svg', SVG)
  }
  expect(pickedLogo(token)).toBeNull()
})

test('a picture is traced', async () => {
  // The wider view box leaves an empty margin of 9 units on each side. At 90 pixels for 27 units,
  // the triangle is 30 pixels wide.
  const png = await sharp(
    Buffer.from(SVG.replace('0 0 9 9', '-9 -9 27 27').replace('<svg', '<svg width="90"')),
  )
    .png()
    .toBuffer()
  expect(await pick('shop.png', png)).toMatchObject({
    data: {
      logo: {
        fileName: 'shop.png',
        colors: ['#14213D'],
        from: 'raster',
        svg: expect.stringMatching(/^<svg .*<path fill="#14213D" /),
      },
    },
  })
})

test('a gradient stays a picture, and its shape is what is left in one color', async () => {
  const shaded =
    '<svg width="200" height="200"><linearGradient id="a"><stop stop-color="#00f"/><stop offset="1" stop-color="#f00"/></linearGradient><circle cx="100" cy="100" r="80" fill="url(#a)"/></svg>'
  const png = await sharp(Buffer.from(shaded)).png().toBuffer()
  const picked = await pick('shop.png', png)
  if (!picked.ok || !picked.data) throw new Error('Not picked.')
  const { svg, oneColor, colors } = picked.data.logo
  expect(sanitizeSvg(svg)).toBe(svg)
  // Both are rendered to raw pixels, and no channel may differ by 3 or more.
  const [made, meant] = await Promise.all([svg, png].map(one => sharp(Buffer.from(one)).raw().toBuffer()))
  expect(made!.every((value, at) => Math.abs(value - meant![at]!) < 3)).toBe(true)
  expect(colors).toEqual([])
  // A disc, and nothing in it.
  expect(oneColor?.match(/M/g)).toHaveLength(1)

  // On opaque white, the same disc is neither traced nor embedded, so the pick ends in an error.
  const boxed = await sharp(png).flatten({ background: '#fff' }).png().toBuffer()
  expect(await pick('shop.png', boxed)).toMatchObject({
    error: {
      message: expect.stringMatching(
        /^As an SVG, shop.png wouldn’t look the same.* transparent background\.$/,
      ),
    },
  })
})

test('who cancels has picked nothing', async () => {
  // No answer is queued, so the dialog gives no path.
  expect(await pickLogo(window)).toEqual({ ok: true, data: null })
})

// Both big files are one byte over their limits. The last row has SVG content under a PNG name:
// the extension decides how a file is read.
test.each([
  ['big.svg', padded(1_000_001), 'That SVG is over 1 MB. Export a simpler one.'],
  ['big.png', new Uint8Array(5 * 1024 * 1024 + 1), 'Logos up to 5 MB can be uploaded.'],
  ['empty.svg', '<svg><g/><linearGradient/></svg>', 'empty.svg isn’t an SVG with a drawing in it.'],
  [
    'word.svg',
    '<svg viewBox="0 0 9 9"><path d="M0 0h9v9z"/><text font-family="Bought Sans">Shop</text></svg>',
    'word.svg has text that would change its typeface. Convert the text to outlines, then upload it again.',
  ],
  ['logo.gif', 'GIF89a', 'Upload an SVG, PNG, JPEG or WebP file.'],
  [
    'text.png',
    SVG,
    'Couldn’t read a clear logo from text.png. Upload it as SVG, or as a PNG on a plain or transparent background.',
  ],
])('%s is refused', async (name, content, message) => {
  expect(await pick(name, content)).toEqual({ ok: false, error: { code: 'invalid_file', message } })
})

test('a folder is refused', async () => {
  // `pick` would write a file, so the folder is made and queued by hand.
  mkdirSync(join(folder, 'logo.svg'))
  shell.answers.push([join(folder, 'logo.svg')])
  expect(await pickLogo(window)).toMatchObject({ error: { message: 'Pick an image file.' } })
})
