/*
 * Checks that tracing a picked logo doesn't hold up the application's other answers, and that a
 * simple mark yields its color. A script named `zenity`, first on the PATH, stands in for the file
 * dialog and prints one fixed path. Each pick therefore reads what was last written there, so the
 * picture has to be written before `pickLogo` is called.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { openWorld, startApplication } from './application'

/** A picture without any shapes: nothing takes longer to trace. */
async function noise(): Promise<Buffer> {
  const size = { width: 1024, height: 1024, channels: 3 as const }
  const create = { ...size, background: '#888', noise: { type: 'gaussian' as const, mean: 250, sigma: 120 } }
  return sharp({ create }).png().toBuffer()
}

test('pictures of logos are traced while the application goes on answering', async () => {
  const world = await openWorld()
  const bin = join(world.folder, 'bin')
  mkdirSync(bin)

  const picture = join(world.folder, 'logo.png')
  writeFileSync(join(bin, 'zenity'), `#!/bin/sh\necho '${picture}'\n`, { mode: 0o755 })

  const { page, quit } = await startApplication({
    world,
    env: { PATH: `${bin}${delimiter}${process.env.PATH}` },
  })
  await page.getByLabel('Email').waitFor()
  /** `took`: how long the tracing took; `longest`: how long another question waited at most meanwhile. In milliseconds. */
  const pickLogo = () =>
    page.evaluate(async () => {
      const beganAt = performance.now()
      let isPicking = true
      // Not awaited here, so the loop below can ask questions meanwhile. `finally` clears the flag
      // even if the pick is rejected; otherwise the loop would never end.
      const picked = window.plovin!.stage03.pickLogo().finally(() => {
        isPicking = false
      })

      let longest = 0
      while (isPicking) {
        const askedAt = performance.now()
        await window.plovin!.getAppInfo()
        longest = Math.max(longest, performance.now() - askedAt)
      }
      return { picked: await picked, took: performance.now() - beganAt, longest }
    })

  writeFileSync(picture, await noise())
  const noiseResult = await pickLogo()
  expect(noiseResult.picked).toMatchObject({ error: { code: 'invalid_file' } })
  // The limit is relative, so it holds on slow and fast machines: if tracing took 3000 ms, no
  // question may have waited 1000 ms.
  expect(noiseResult.longest).toBeLessThan(noiseResult.took / 3)

  const mark =
    '<svg width="400" height="200"><rect width="400" height="200" fill="#fff"/><circle cx="200" cy="100" r="60" fill="#0F7287"/></svg>'
  writeFileSync(picture, await sharp(Buffer.from(mark)).png().toBuffer())
  // The white rectangle counts as background: the circle's color must be the only one in the list.
  expect((await pickLogo()).picked).toMatchObject({ data: { logo: { colors: ['#0F7287'], from: 'raster' } } })
  expect(await quit()).toBe(0)
})
