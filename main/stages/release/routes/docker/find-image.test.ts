/*
 * Checks what people are told when a version's image can't be found or pulled, without a real
 * host. A shell script takes the place of ssh and gives the same answer to each command. Its path
 * is put into the shared config before the lookup runs, which then turns the script's error output
 * into a message.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { config, setConfig } from '../../../../core/config'
import { version } from '../../../../deploy/publish/for-tests'
import type { ReleaseContext } from '../records'
import { findImage } from './find-image'

async function release(script: string): Promise<ReleaseContext> {
  const folder = mkdtempSync(join(tmpdir(), 'image-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const sshCommand = join(folder, 'ssh')
  writeFileSync(sshCommand, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  setConfig({ ...config(), sshCommand })
  const step = await version('v1', { environment: 'production' })
  // As a rollback, the lookup also asks for the old container before it gives up on the image.
  return { ...step, mode: 'rollback' } as unknown as ReleaseContext
}

test.each([
  'Cannot connect to the Docker daemon at unix:///var/run/docker.sock.',
  'failed to connect to the docker API at unix:///var/run/docker.sock; check if the daemon is running',
  'error during connect: Get "http://docker/json": EOF',
])('an image isn’t said to be gone while Docker doesn’t answer: %s', async said => {
  // Single quotes keep the double quotes of the third message intact in the shell.
  const back = await release(`echo '${said}' >&2; exit 1`)
  await expect(findImage(back)).rejects.toThrow('Docker isn’t responding on the host.')
})

test('an image that can’t be pulled is named with the reason, and with what mends it', async () => {
  const back = await release('echo "pull access denied" >&2; exit 1')
  // With this name the lookup goes on to a pull, which fails with the same words as the inspection
  // before it.
  back.plan.image = 'registry.example/shop:v1'
  await expect(findImage(back)).rejects.toMatchObject({
    message: `registry.example/shop:v1 isn’t on ${back.plan.host} and couldn’t be pulled: pull access denied`,
    causes: expect.arrayContaining(['Push the image to a registry the host can pull from.']),
  })
})
