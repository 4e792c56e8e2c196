/*
 * Checks the functions behind the test host's form without rendering anything: how a form begins,
 * which fields change together, and when and as what it is saved. The tests share one set of facts
 * and lay their own changes over copies of it. The last test sends a form through setupFrom and
 * viewSetup of the main process and back, so it fails when the two sides disagree about a field.
 */
import { expect, test } from 'vitest'
import { setupFrom, viewSetup } from '../../../../main/stages/common/deploying/setup/fields'
import type { DeployFacts } from '../../../../main/stages/test-deploy/records'
import { FACTS, SETUP } from '../for-tests'
import {
  type DockerForm,
  dockerForm,
  dockerInput,
  pickDockerfile,
  pickService,
  servicesOf,
} from './docker-form'

/**
 * The Dockerfile's 5000 differs from web's 8080, so a resulting port shows where it came from. The
 * worker has no ports, for the case in which a service can't give one.
 */
const facts: DeployFacts = {
  ...FACTS,
  exposedPort: 5000,
  compose: {
    file: 'compose.yaml',
    suggested: 'web',
    error: null,
    services: [
      { name: 'web', image: null, build: true, ports: [8080, 9090] },
      { name: 'worker', image: null, build: true, ports: [] },
    ],
  },
}

test('a first setup takes what the repository says, a later one what is stored', () => {
  const first = dockerForm({ config: null, facts })
  expect(first).toMatchObject({ isCompose: true, service: 'web', proxied: true, buildsOnHost: true })
  expect(first.ports).toEqual([{ container: '8080', host: '' }])
  // Without a compose file, the port that the Dockerfile exposes is next in line.
  expect(dockerForm({ config: null, facts: { ...facts, compose: null } }).ports[0]!.container).toBe('5000')

  expect(dockerForm({ config: null, facts: { ...facts, cloudflare: false } }).proxied).toBe(false)

  // Differs from the defaults of a first setup in each of these values, so a default that wins
  // over a stored value is noticed.
  const config = { ...SETUP, containerPort: 4000, buildOn: 'local' as const, proxied: false }
  const stored = dockerForm({ config, facts })
  expect(stored).toMatchObject({ isCompose: false, proxied: false, buildsOnHost: false, editEnv: null })
  expect(stored.ports).toEqual([{ container: '4000', host: '' }])
  // Variables that nobody edits must be absent from the input, because an empty text would count
  // as an edit.
  expect(dockerInput(stored, facts)).not.toHaveProperty('env')
  expect(dockerInput(stored, facts)).toMatchObject({
    hostname: SETUP.hostname,
    containerPort: 4000,
    ports: [{ container: '4000', host: '' }],
    smokePaths: ['/', '/health'],
    dockerfile: null,
    composeFile: null,
    composeService: null,
    forwardHost: null,
    dnsTarget: null,
    proxied: false,
    buildOn: 'local',
    extraHosts: [],
  })
})

// An unreadable compose file is treated like none at all: neither may decide between the stack and
// the single container.
test('what nobody has read nor said is left open', () => {
  const unreadable = { ...facts.compose!, services: [], error: 'Docker isn’t there.' }
  for (const compose of [null, unreadable]) {
    const form = dockerForm({ config: null, facts: { ...facts, compose } })
    expect(form.isCompose).toBe(null)
    // Absent and null differ: a missing composeFile means undecided, while null, as in the next
    // check, says that the Dockerfile was chosen.
    expect(dockerInput(form, facts)).not.toHaveProperty('composeFile')
    expect(dockerInput({ ...form, isCompose: false }, facts)).toMatchObject({ composeFile: null })
  }
  // Takes the key out altogether. A saved setup without it stays undecided, although the facts
  // have a service that is built from the repository.
  const { composeFile: _, ...config } = SETUP
  expect(dockerForm({ config, facts }).isCompose).toBe(null)
})

test('another service or way to run changes the container’s port, and nothing else that was typed', () => {
  const ports = [
    { container: '1', host: '80' },
    { container: '2', host: '81' },
  ]
  // Two rows with host ports of their own, to see that just the container port of the first one
  // changes.
  const form: DockerForm = { ...dockerForm({ config: null, facts }), ports }
  /** As "8080→80": the container’s port and the host’s. */
  const portsIn = (change: Partial<DockerForm>) =>
    change.ports?.map(({ container, host }) => `${container}→${host}`)
  expect(portsIn(pickService(form, facts, 'web'))).toEqual(['8080→80', '2→81'])
  // The worker has no port, so the typed 1 stays.
  expect(portsIn(pickService(form, facts, 'worker'))).toEqual(['1→80', '2→81'])
  expect(portsIn(pickDockerfile(form, { config: null, facts }))).toEqual(['5000→80', '2→81'])
  // The saved setup runs a single container, so its own 3000 wins over the exposed 5000.
  expect(portsIn(pickDockerfile(form, { config: SETUP, facts }))).toEqual(['3000→80', '2→81'])
})

// Each row is laid over a first setup that can be saved as it is. Blanks count as empty, and a
// service is required of a compose stack alone.
test.each<[string, Partial<DockerForm>, boolean]>([
  ['nothing more', {}, true],
  ['no address', { hostname: ' ' }, false],
  ['no port', { ports: [{ container: '', host: '80' }] }, false],
  ['no service', { service: ' ' }, false],
  ['no service, but one container', { service: '', isCompose: false }, true],
])('it can be saved with %s', (_, change, canBeSaved) => {
  expect(dockerInput({ ...dockerForm({ config: null, facts }), ...change }, facts) !== null).toBe(canBeSaved)
})

test('nobody knows the services of another compose file', () => {
  const form = dockerForm({ config: null, facts })
  expect(servicesOf(form, facts)).toHaveLength(2)
  expect(servicesOf({ ...form, composeFile: 'compose.test.yaml' }, facts)).toEqual([])
  // A blank name falls back to the file that was found, and that name is what gets saved.
  expect(dockerInput({ ...form, composeFile: ' ' }, facts)).toMatchObject({ composeFile: 'compose.yaml' })
})

test('what was typed is there again once it is saved', () => {
  const typed: DockerForm = {
    ...dockerForm({ config: null, facts }),
    hostname: 'shop.halden.example',
    composeFile: 'compose.yaml',
    smokePaths: '/ /login',
    ports: [
      { container: '8080', host: '80' },
      { container: '9229', host: '9229' },
    ],
    dockerfile: 'docker/web',
    forwardHost: '10.0.0.5',
    dnsTarget: 'proxy.halden.example',
    proxied: false,
    buildsOnHost: false,
    extraHosts: [{ host: 'tides', ip: 'fd00::5' }],
    editEnv: 'replace',
    env: 'KEY="a # b"',
  }
  // Null stands for no earlier setup, so everything saved comes from the typed form.
  const saved = setupFrom(dockerInput(typed, facts)!, null, 'docker')
  expect(saved.env).toEqual({ KEY: 'a # b' })
  const reopened = dockerForm({ config: viewSetup(saved), facts })
  // The values of the variables don't return to the form: it reopens with no edit begun and an
  // empty text.
  expect(reopened).toEqual({ ...typed, editEnv: null, env: '' })
  // Saving the reopened form unchanged gives the same setup, KEY included, because the input has
  // no env and the earlier setup supplies it.
  expect(setupFrom(dockerInput(reopened, facts)!, saved, 'docker')).toEqual(saved)
})
