/*
 * Puts a script that only sleeps in the place of ssh, so that the wait for the migrations'
 * container runs out of patience, and checks that the error then names the command that ends them.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { loadConfig, setConfig } from '../../core/config'
import { testStep } from '../steps/for-tests'
import { migrationsName, untilMigrated } from './migrations'

test('whoever waits for migrations that hang is told how to end them', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'migrations-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const sshCommand = join(folder, 'ssh')
  // With `exec`, sleep takes the shell's place, so ending that process leaves no sleep behind.
  writeFileSync(sshCommand, '#!/bin/sh\nexec sleep 60\n', { mode: 0o755 })
  setConfig(loadConfig({ PLOVIN_SSH_COMMAND: sshCommand }))
  const step = testStep({
    host: { host: 'testhost', port: 22, user: 'ana', auth: 'agent', keyPath: null, passphrase: null },
    checkout: { path: '', display: '' },
    sha: null,
    environment: 'production',
  })
  await expect(untilMigrated(step, 100)).rejects.toThrow(`docker stop ${migrationsName(step)}`)
})
