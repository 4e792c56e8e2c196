/*
 * Runs the start-up removal against a shell script in Docker's place, which logs its arguments, so
 * that both the notes kept and the commands issued can be compared.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { loadConfig, setConfig } from '../../../../core/config'
import { fakeShell } from '../../../../core/for-tests/fake-shell'
import { settingsFile } from '../../../../core/settings-file'
import { setShell } from '../../../../core/shell'
import { noteContainer, removeLeftContainers } from './left-containers'

test('containers that an ended application has left are removed, as soon as Docker answers', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'left-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  setShell(fakeShell(folder))
  setConfig(loadConfig({ PLOVIN_SHELL_ENV: 'inherit' }))
  const docker = join(folder, 'docker')
  const answer = (script: string) =>
    writeFileSync(docker, `#!/bin/sh\necho "$*" >> "${folder}/calls"\n${script}\n`, { mode: 0o755 })
  const noted = () => Object.keys(settingsFile('check-containers.json').read())

  // Another application on the same folder is at work.
  settingsFile('check-containers.json').change({ theirs: { bin: docker, pid: process.ppid } })
  // Noted under this process's own pid, which the removal takes for an ended application; the
  // parent's pid above counts as alive.
  noteContainer('plovin-ci-shop-1', docker)
  // Exit code 1 without "no such container" must keep the note for another try.
  answer('echo "Cannot connect to the Docker daemon" >&2; exit 1')
  await removeLeftContainers()
  expect(noted()).toEqual(['theirs', 'plovin-ci-shop-1'])
  answer('echo "$4"')
  await removeLeftContainers()
  await removeLeftContainers()
  expect(noted()).toEqual(['theirs'])
  // Three removals, two calls: one failed, one succeeded, and the third found only `theirs`, which
  // is skipped.
  expect(readFileSync(join(folder, 'calls'), 'utf8')).toBe('rm -f -v plovin-ci-shop-1\n'.repeat(2))
})
