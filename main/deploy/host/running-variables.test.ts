/*
 * Runs runningVariables against doubles of docker and ssh in a temporary folder, so that no host
 * is needed. The ssh prints a greeting before it runs the command, and the file of variables is
 * the same in both cases. The Compose project that docker names is what differs, and it alone
 * decides whether the quotes around the value stay.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { programDoubles } from '../../../test/doubles/programs'
import { loadConfig, setConfig } from '../../core/config'
import { testStep } from '../steps/for-tests'
import { runningVariables } from './running-variables'

test.each([
  ['Docker’s own', '', { PRICE: '"5"' }],
  ['Compose’s', 'shop', { PRICE: '5' }],
])(
  'a login that prints a line of its own doesn’t turn %s variables into others',
  async (_, composeProject, expected) => {
    const folder = mkdtempSync(join(tmpdir(), 'variables-'))
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
    const programs = programDoubles(folder, ['docker'])
    const sshCommand = join(folder, 'ssh')
    // The empty loop leaves the last argument in `command`, which sh then runs on this computer,
    // after the greeting.
    writeFileSync(
      sshCommand,
      '#!/bin/sh\necho "Welcome to testhost"\nfor command; do :; done\nexec sh -c "$command"\n',
      { mode: 0o755 },
    )
    setConfig({ ...loadConfig({ PLOVIN_ENV: 'test' }), sshCommand })
    const host = {
      host: 'testhost',
      port: 22,
      user: 'ana',
      auth: 'agent',
      keyPath: null,
      passphrase: null,
    } as const
    const step = testStep({ host, checkout: { path: folder, display: folder }, sha: null, env: programs.env })
    const { project, environment } = step
    programs.plan('docker ps', {
      stdout: `shop-v1|running|shop:v1|${project.id}|${environment}|v1|24000||\n`,
    })
    programs.plan('docker inspect', { stdout: `compose-project=${composeProject}\n` })
    // The double's HOME takes the place of the host's, where the script looks for the file.
    mkdirSync(join(programs.env.HOME!, '.plovin'), { recursive: true })
    writeFileSync(join(programs.env.HOME!, '.plovin', 'shop-v1.env'), 'PRICE="5"\n')
    expect(await runningVariables(step)).toEqual(expected)
  },
)
