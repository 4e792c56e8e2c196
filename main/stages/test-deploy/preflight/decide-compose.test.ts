/*
 * Decides for products whose setup was saved without a repository, using repositories that do have
 * a compose file. A setup is saved, put into a record, and decideCompose then changes that
 * record's setup in place. The cases weigh what somebody typed, what the compose file says and
 * what has already passed.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { setShell } from '../../../core/shell'
import { gitProject } from '../../../git/for-tests'
import { must } from '../../../session/for-tests'
import type { SetupInput } from '../../common/deploying/setup/records'
import { deployment, memory } from '../for-tests'
import { remember } from '../record/index-file'
import { saveSetup } from '../setup/store'
import { decideCompose } from './decide-compose'

const folder = mkdtempSync(join(tmpdir(), 'decide '))
beforeAll(() => setShell(fakeShell(folder)))
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * `web` is the service that is built here, and 80:8080 makes 8080 its container port.
 */
const COMPOSE = `services:
  web:
    build: .
    ports: ["80:8080"]
  database:
    image: postgres:16
`

test.each<[string, SetupInput, Partial<ReturnType<typeof memory>>, object]>([
  [
    'runs as its compose file says',
    {},
    {},
    { compose: { file: 'compose.yaml', service: 'web' }, containerPort: 8080 },
  ],
  [
    'keeps a port that somebody has typed',
    { containerPort: 4000 },
    {},
    { compose: { file: 'compose.yaml', service: 'web' }, containerPort: 4000 },
  ],
  ['stays alone where somebody wants that', { composeFile: null }, {}, { compose: null }],
  ['stays as it has passed', {}, { deployments: [deployment()] }, { containerPort: 3000 }],
])('a product whose setup knew no repository %s', async (_, input, more, expected) => {
  const shop = gitProject()
  shop.commit('compose.yaml', COMPOSE)
  // `input` comes last, so a typed 4000 replaces the 3000, which otherwise gives way to the
  // compose file's 8080.
  const setup = must(
    await saveSetup('p', { hostname: 'shop.test.example.com', containerPort: 3000, ...input }, 'docker'),
  )
  const record = memory({ setup, ...more })
  await decideCompose(record, shop.checkout, shop.git('rev-parse', 'HEAD'))
  expect(record.setup).toMatchObject(expected)
  // Undefined means undecided, unlike null, which means that the product stays alone. It remains
  // so just where a deployment has passed.
  expect(record.setup?.compose === undefined).toBe('deployments' in more)
  // The cases share the project "p", so its saved setup must go before the next one.
  rmSync(join(folder, 'stage08'), { recursive: true, force: true })
})

test('what has passed runs on as it did, whatever the repository has by now', async () => {
  const shop = gitProject()
  shop.commit('compose.yaml', COMPOSE)
  const setup = must(
    await saveSetup('p', { hostname: 'shop.test.example.com', containerPort: 3000 }, 'docker'),
  )
  const last = deployment()
  const record = memory({ setup, deployments: [last] })
  // Differs from the repository's compose.yaml, so the result can only come from what was
  // remembered for the last deployment.
  const compose = { file: 'ops/compose.yaml', service: 'shop' }
  remember(record, last.id, { compose })
  await decideCompose(record, shop.checkout, shop.git('rev-parse', 'HEAD'))
  expect(record.setup).toMatchObject({ compose, containerPort: 3000 })
})
