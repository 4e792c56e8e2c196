/*
 * Takes the Semgrep adapter through detection, verification and a probe, then through failing
 * scans and the places where a token may be. The first scans find the planted issue. After that,
 * `plan` lines up three answers, which the next three `verify` calls use in order, so those calls
 * can't be swapped. `verify` reuses the signed-out status from the start unless it is given
 * another.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testContext, testTools } from '../for-tests'
import { semgrep } from './semgrep'

test('scans a planted file, with and without an account', async () => {
  const { env, home, plan } = testTools('semgrep')
  const status = await semgrep.detect(env)
  expect(status.signInModes).toHaveLength(1)
  const verify = async (given = status) => (await semgrep.verify!(given, env)).message
  expect(await verify()).toMatch(
    /^Semgrep 1\.140\.0 · Community rules \(not signed in\) · test scan found the planted issue in \d+\.\d s$/,
  )
  const { context, lines } = testContext(env)
  expect(await semgrep.probe(status, context)).toMatchObject({
    ok: true,
    reply: 'plovin-connection-check in target.py',
  })
  expect(lines()).toEqual(['1 finding (plovin-connection-check) in target.py'])

  const report = (answer: object) => ({ stdout: JSON.stringify(answer) })
  plan(
    'semgrep scan',
    report({ results: [], errors: [{ message: 'Invalid rule\nat line 1' }] }),
    report({}),
    {
      stderr: 'Killed by the system\n',
      code: 137,
    },
  )
  // Only the first line of the reported error is shown. The empty report `{}` counts as zero
  // findings, and output without JSON is explained from stderr.
  expect(await verify()).toBe('Semgrep 1.140.0: The test scan didn’t work: Invalid rule')
  expect(await verify()).toBe('Semgrep 1.140.0: The test scan didn’t work: found 0 issues instead of 1')
  expect(await verify()).toBe('Semgrep 1.140.0: Killed by the system')

  mkdirSync(join(home, '.semgrep'))
  writeFileSync(join(home, '.semgrep/settings.yml'), 'has_shown_metrics: true\napi_token: 0123456789abcdef\n')
  // The XDG folder doesn't exist, so the file in the home folder counts.
  const signedIn = await semgrep.detect({ ...env, XDG_CONFIG_HOME: join(home, 'nowhere') })
  expect(signedIn).toMatchObject({
    signInModes: [],
    auth: { state: 'signed_in', detail: 'Token saved in ~/.semgrep/settings.yml' },
  })
  expect(JSON.stringify(signedIn)).not.toContain('0123456789abcdef')
  expect((await semgrep.detect({ ...env, SEMGREP_SETTINGS_FILE: '/no/such/file' })).auth.state).toBe(
    'signed_out',
  )
})
