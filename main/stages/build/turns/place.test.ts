import { expect, test } from 'vitest'
import { commitPhase } from '../../../git'
import type { Drive } from '../../common/drive'
import { phaseTarget } from '../pull-request/open'
import { testPhases } from '../testing'
import { inPhase } from './place'

test('a phase begins without the code of an earlier one with its name, and goes on with its own', async () => {
  const t = await testPhases({ phases: ['Cart'], github: false })
  const { r, run, checkout } = t
  const row = r.phases[0]!
  const branch = 'plovin/stage-06-phase-1-cart'
  t.seed.git('switch', '--quiet', '--create', branch)
  t.seed.commit('old.ts', '')
  t.seed.git('push', '--quiet', 'origin', branch)

  const { signal } = new AbortController()
  const drive = { run, env: process.env, signal, say: () => {} } as unknown as Drive
  const files = () => inPhase(r, drive, row, async () => checkout.git('ls-files').split('\n'))
  expect(await files()).not.toContain('old.ts')
  expect(row).toMatchObject({ branch, startedAt: expect.any(String) })
  checkout.write('new.ts', '')
  expect(await commitPhase(phaseTarget(r, row), { subject: 'feat: new' })).toMatchObject({ pushError: null })
  expect(await files()).toContain('new.ts')
})
