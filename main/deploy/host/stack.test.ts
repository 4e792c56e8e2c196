// A product with a compose file on a real host, beside others.

import { randomUUID } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { config, setConfig } from '../../core/config'
import { type TestStep, testSetup } from '../steps/for-tests'
import { askStack as ask, COMPOSE, describeStack } from './for-tests'
import { lookUpGiven } from './given'
import { runningVariables } from './running-variables'
import { HOST_STEPS } from './steps'

await describeStack('a product with a compose file', kit => {
  const { engine, sshCommand, version, deploy } = kit

  test('projects of one name live side by side, and each finds its own data again', async () => {
    // Quotes, a percent sign, backslashes, a dollar, a line break and "#" each mean something to a
    // shell, an env file or Compose. The value has to reach the app unchanged.
    const KEY = `it's "100 %" \\of\\ $HOME\nand #more`
    const env = { KEY, GREETING: '$5', DRIVE: 'pa$word' }
    const dockerfile = readFileSync(join(kit.shop.path, 'Dockerfile'), 'utf8')
    // The compose file doesn't mention this volume, so Docker gives it no lasting name. The next
    // version has to get the same one nevertheless, which is checked below.
    kit.shop.write('Dockerfile', `${dockerfile}VOLUME /orders\n`)
    const own = `    command: [node, --no-warnings, /shop/web.js]
    user: "0:0"
    extra_hosts: ["bank:10.0.0.5"]
    secrets: [key]
    healthcheck: { test: [CMD, node, --version], interval: 0.3s }`
    const compose = COMPOSE.replace('    build: .', `    build: .\n${own}`)
    kit.shop.write('compose.yaml', `${compose}secrets: { key: { file: ./database/database.js } }\n`)
    const setup = testSetup({ env })
    const first = version(1, { setup })
    const listening = join(kit.shop.folder, 'listening')
    // Notes its arguments in a log beside itself, then hands them to the real command. `$0` and
    // `$@` are left to the shell, while sshCommand is filled in here.
    const listen = `echo "$@" >>"$0.log"; exec ${sshCommand} "$@"`
    writeFileSync(listening, `#!/bin/sh\n${listen}\n`, { mode: 0o755 })
    setConfig({ ...config(), sshCommand: listening })
    expect((await deploy(first)).detail).toMatch(/^testhost · healthy on :\d+ · with database$/)
    setConfig({ ...config(), sshCommand })
    // Others can read the command lines.
    expect(readFileSync(`${listening}.log`, 'utf8')).not.toMatch(/pa\$+word|#more/)
    const drive = `${first.plan.compose?.project}_drive`
    expect(engine.docker('volume', 'inspect', '-f', '{{.Options.device}}', drive)).toBe(env.DRIVE)
    expect(await ask(first, 'ana')).toBe('1: ana')
    // KEY and GREETING, one right after the other.
    expect(await ask(first, 'variables')).toBe(`${KEY}$5`)
    expect(await lookUpGiven(first, first.plan.container)).toEqual({
      variables: expect.arrayContaining(['DATABASE_URL', 'GREETING', 'KEY']),
      hosts: ['bank'],
      mounts: ['/run/secrets/key'],
      settings: ['command', 'user', 'health check'],
    })

    const files = ['node', '-p', 'fs.readdirSync("/shop").join()']
    expect(engine.docker('run', '--rm', first.plan.image, ...files)).toBe(
      '.env,.env.local,Dockerfile,README.md,compose.yaml,database,web.js',
    )

    // The same name and repository, but another id: this has to be enough for a database of its
    // own.
    const twin = version(2, { project: { ...first.project, id: `twin-${randomUUID()}` } })
    await deploy(twin)
    expect(await ask(twin, 'bruno')).toBe('2: bruno')

    const next = version(3, { setup, liveVersion: first.plan.version })
    await deploy(next)
    // The variables have gone through a file on the host and come back the same, the line break
    // included.
    expect(await runningVariables(next)).toEqual(env)
    // The first and the next version share one database, so both know "ana". The twin knows only
    // its own "bruno".
    expect(await ask(first)).toBe('1: ana')
    expect(await ask(next)).toBe('3: ana')
    expect(await ask(twin)).toBe('2: bruno')
    // Answers the name of the volume that is mounted at /orders.
    const orders = ({ plan }: TestStep) => {
      const mount = '{{range .Mounts}}{{if eq .Destination "/orders"}}{{.Name}}{{end}}{{end}}'
      return engine.docker('inspect', '-f', mount, plan.container)
    }
    expect(orders(next)).toBe(orders(first))
    expect(orders(twin)).not.toBe(orders(first))

    // Whoever logs in as another user doesn't have their files.
    const another = join(kit.shop.folder, 'ssh')
    // Passes on all arguments but the last as they are, and puts "HOME=/; " before the last, which
    // is the command for the host. So its files are looked for in another home. These slices of
    // `$@` need bash, not sh.
    const call = `exec ${sshCommand} "\${@:1:$#-1}" "HOME=/; \${@: -1}"`
    writeFileSync(another, `#!/bin/bash\n${call}\n`, { mode: 0o755 })
    setConfig({ ...config(), sshCommand: another })
    await expect(HOST_STEPS.start_container(next)).rejects.toThrow('belong to another user on testhost')
    setConfig({ ...config(), sshCommand })

    // Nothing but the data is left of the first one.
    const { project: stack = '' } = next.plan.compose ?? {}
    // Containers and network go, but the volumes stay, as `docker rm` without `-v` leaves them.
    engine.docker('rm', '-f', first.plan.container, next.plan.container, `${stack}-database-1`)
    engine.docker('network', 'rm', stack)
    // Another project of the same name must not get the data that was left: its answer is empty.
    // The project that it belongs to finds "ana" again afterwards.
    const stranger = version(4, { project: { ...first.project, id: randomUUID() } })
    await deploy(stranger)
    expect(await ask(stranger)).toBe('4:')
    const last = version(5)
    await deploy(last)
    expect(await ask(last)).toBe('5: ana')
  })

  // A build can reach outside through its context, its Dockerfile, additional contexts and
  // secrets. Variables are filled in before the check, so the message names /etc and not $AWAY.
  test.each([
    ['$AWAY', '/etc'],
    ['{ context: ., dockerfile: /etc/passwd }', '/etc/passwd'],
    ['{ context: ., additional_contexts: { keys: /etc/ssh } }', '/etc/ssh'],
    ['{ context: ., secrets: [key] }', '/etc/key'],
  ])('an image can’t be made of what isn’t in the repository: %s', async (build, outside) => {
    const secrets = 'secrets: { key: { file: /etc/key } }\n'
    kit.shop.write('compose.yaml', `${COMPOSE.replace('build: .', `build: ${build}`)}${secrets}`)
    await expect(HOST_STEPS.build_image(version(1))).rejects.toThrow(
      `web builds from ${outside}, which isn’t in the repository.`,
    )
  })
})
