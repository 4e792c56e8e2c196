import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { config, setConfig } from '../../../../core/config'
import { version } from '../../../../deploy/publish/for-tests'
import type { ReleaseContext } from '../records'
import { findImage } from './find-image'

test.each([
  'Cannot connect to the Docker daemon at unix:///var/run/docker.sock.',
  'failed to connect to the docker API at unix:///var/run/docker.sock; check if the daemon is running',
  'error during connect: Get "http://docker/json": EOF',
])('an image isn’t said to be gone while Docker doesn’t answer: %s', async said => {
  const folder = mkdtempSync(join(tmpdir(), 'image-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const sshCommand = join(folder, 'ssh')
  writeFileSync(sshCommand, `#!/bin/sh\necho '${said}' >&2\nexit 1\n`, { mode: 0o755 })
  setConfig({ ...config(), sshCommand })
  const step = await version('v1', { environment: 'production' })
  const back = { ...step, mode: 'rollback' } as unknown as ReleaseContext
  await expect(findImage(back)).rejects.toThrow('Docker isn’t responding on the host.')
})
