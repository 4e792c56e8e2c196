import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { config, setConfig } from '../../core/config'
import { version } from '../publish/for-tests'
import { storedData } from './stored-data'

test('migrations find the data of the live version, as the new one does, and not that of one that has failed since', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'stored-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const container = (name: string, created: string, volume: string) => {
    const mount = { Type: 'volume', Name: volume, Source: '', Destination: '/data', RW: true }
    return `production|${name}|shop-${name}|${created}|${JSON.stringify([mount])}\n`
  }
  const listed = container('v1', '2026-01-01', 'orders') + container('v2', '2026-01-02', 'empty')
  writeFileSync(join(folder, 'answer'), `/data\n#\n${listed}`)
  const sshCommand = join(folder, 'ssh')
  writeFileSync(sshCommand, `#!/bin/sh\ncat ${folder}/answer\n`, { mode: 0o755 })
  setConfig({ ...config(), sshCommand })

  const step = await version('v3', { environment: 'production', liveVersion: 'v1' })
  expect((await storedData(step)).args).toEqual(["-v 'orders:/data'"])
  step.plan.previous = { container: 'shop-v1', version: 'v1', port: 24_000 }
  expect((await storedData(step)).args).toEqual(["-v 'orders:/data'"])
})
