// What customers have left with a product is there again after each release, on a real host.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { describeOnHost } from '../../../../../test/deploy-host'
import { keepConnected } from '../../../../connectors'
import { Canceled } from '../../../../deploy/steps/errors'
import { testSetup } from '../../../../deploy/steps/for-tests'
import { undoChanges } from '../../../../deploy/way-back/undo'
import { releaseStep, type TestRelease } from '../for-tests'
import { release, shop, versionsOn, wayBack } from './for-tests'

await describeOnHost('what a product stores on disk', host => {
  const { engine, login } = host
  const { given, version, order } = versionsOn(host)

  test('is there after a release, a redeploy, a way back, and when a container is gone', async () => {
    const declares = ['VOLUME ["/data", "/var/lib/uploads"]']
    const program = (name: string) => shop(name, '/data', '/var/lib/uploads')
    const one = version(program('one'), {}, declares)
    await release(one)
    // An answer has the status, the version's name and what each of the two folders holds.
    // `order('a')` leaves an `a` in both, and `order('')` only reads.
    expect(await order('a')).toBe('200 one a | a')
    const two = version(program('two'), { liveVersion: one.plan.version }, declares)
    // All commands of a release share one login.
    const disconnect = await keepConnected(login, process.env)
    const log = join(engine.folder, 'ssh/sshd.log')
    // `split` gives one piece more than there are logins. That doesn't matter, since only
    // differences are compared.
    const logins = () => readFileSync(log, 'utf8').split('Accepted publickey').length
    const before = logins()
    await expect.poll(logins).toBeGreaterThan(before)
    await release(two)
    disconnect()
    // At least one of the four logins allowed here came before the release began, from the
    // connection that is kept open.
    expect(logins() - before).toBeLessThan(5)
    expect(await order('b')).toBe('200 two a,b | a,b')

    // The same commit with other variables: the container has to be replaced, and the orders must
    // outlast that.
    const again = releaseStep({
      ...given(),
      sha: two.plan.sha,
      mode: 'redeploy',
      liveVersion: two.plan.version,
      setup: testSetup({ env: { KEY: 'other' } }),
    })
    await release(again)
    expect(await order('c')).toBe('200 two a,b,c | a,b,c')
    // The earlier version must show `c` too, though it was ordered after that version had been
    // replaced.
    const back = wayBack(one, again)
    await release(back)
    expect(await order('d')).toBe('200 one a,b,c,d | a,b,c,d')
    // With its container gone, the way back can't just start it again: a new one has to be made
    // and get the same data.
    engine.docker('rm', '-f', two.plan.container)
    await release(wayBack(two, back))
    expect(await order('')).toBe('200 two a,b,c,d | a,b,c,d')
  })

  test('is there after a way back to a container that has volumes of its own', async () => {
    /** Started by hand, a container gets new volumes from Docker. */
    const withOwnVolumes = ({ plan: { container, hostPort, image } }: TestRelease) => {
      // The labels are carried over, so that the new container still passes for the release's own.
      // No `-v` is given, so the image's VOLUME gets a new, empty volume.
      const labels = engine.docker('inspect', '--format', '{{json .Config.Labels}}', container)
      engine.docker('rm', '-f', container)
      const asLabels = Object.entries(JSON.parse(labels)).flatMap(one => ['--label', one.join('=')])
      engine.docker('run', '-d', '--name', container, '-p', `${hostPort}:3000`, ...asLabels, image)
    }
    const declares = ['VOLUME /data']
    const one = version(shop('one', '/data'), {}, declares)
    await release(one)
    withOwnVolumes(one)
    await expect.poll(() => order('early')).toBe('200 one early')
    const two = version(shop('two', '/data'), { liveVersion: one.plan.version }, declares)
    await release(two)
    withOwnVolumes(two)
    // Only `late` is there: the container started by hand began with an empty volume.
    await expect.poll(() => order('late')).toBe('200 two late')

    const back = wayBack(one, two)
    await release(back)
    // The data of the live version wins: `late` has come along, and `early`, from the container's
    // own volume, has made way for it.
    expect(await order('')).toBe('200 one late')
    // What it had may be missed one day.
    expect(back.lines.join('\n')).toMatch(/What it had stays in plovin-\S+-was-/)
  })

  test('has one database at a time: a version that runs its own stops before anything else comes to the data', async () => {
    // Like a real one, it would find the other's mark, and not start.
    const database = (name: string, then = '') =>
      `process.title = 'postgres'
const { existsSync, unlinkSync, writeFileSync } = require('fs')
if (existsSync('/orders/pid')) throw new Error('another server is at the data')
writeFileSync('/orders/pid', '')
process.on('SIGTERM', () => unlinkSync('/orders/pid'))
${then}
${shop(name, '/orders')}`
    const declares = ['VOLUME /orders']
    const one = version(database('one'), {}, declares)
    await release(one)
    expect(await order('a')).toBe('200 one a,pid')
    // This migration succeeds only if `pid` is gone, which means that version one has stopped
    // before the migrations begin.
    const given = { liveVersion: one.plan.version, migrationCommand: '[ ! -e /orders/pid ]' }
    const two = version(database('two'), given, declares)
    await release(two)
    expect(await order('b')).toBe('200 two a,b,pid')
    expect(two.saved.alone).toBe(true)

    // The broken version removes its own mark before it throws. Otherwise the mark would stay, and
    // version two couldn't start again in the way back.
    const broken = `unlinkSync('/orders/pid'); throw new Error('broken')`
    const three = version(database('three', broken), { liveVersion: two.plan.version }, declares)
    await expect(release(three)).rejects.toThrow('exits with code 1')
    await undoChanges(three)
    await expect.poll(() => order('')).toBe('200 two a,b,pid')
  })

  test('stays with migrations that go on after a cancel until they have ended', async () => {
    // A database that starts during the migrations leaves the file `two-at-once`, which would show
    // in every later answer.
    const database = (name: string) =>
      `process.title = 'postgres'
if (require('fs').existsSync('/bookings/migrating')) require('fs').writeFileSync('/bookings/two-at-once', '')
${shop(name, '/bookings')}`
    const declares = ['VOLUME /bookings']
    const one = version(database('one'), {}, declares)
    await release(one)
    expect(await order('a')).toBe('200 one a')
    // The image has a shell and Node.js alone.
    const end = `setTimeout(() => require('fs').rmSync('/bookings/migrating'), 10000)`
    // The shell's `: >` creates the file, and Node.js removes it after ten seconds. Its presence
    // means that migrations are under way.
    const migrationCommand = `: > /bookings/migrating; node -e "${end}"`
    const two = version(database('two'), { liveVersion: one.plan.version, migrationCommand }, declares)
    const stop = new AbortController()
    const canceled = expect(release({ ...two, signal: stop.signal })).rejects.toThrow(Canceled)
    const migrations = () => engine.docker('ps', '-q', '--filter', 'label=plovin.migrates')
    await expect.poll(migrations).not.toBe('')
    const look = 'test -e /bookings/migrating && echo migrating'
    // A running container isn't enough: the cancel must come when the command has begun to work on
    // the data.
    await expect.poll(() => engine.docker('exec', migrations(), 'sh', '-c', look)).toBe('migrating')
    stop.abort()
    await canceled
    expect(await undoChanges(two)).toMatchObject([{ kind: 'container', error: null }])
    // Only `a` is listed. With `migrating` there, version one would have come back too early, and
    // `two-at-once` would prove that both were at the data together.
    await expect.poll(() => order('')).toBe('200 one a')
  })

  test('production keeps what the compose file of the test environment keeps', async () => {
    // The image names it as well, in its own way.
    const one = version(shop('one', '/uploads'), {}, ['VOLUME /uploads/'])
    const labels = { project: one.project.id, environment: 'test', version: one.plan.version }
    const asLabels = Object.entries(labels).flatMap(([name, value]) => ['--label', `plovin.${name}=${value}`])
    // This container is created but never started. Its labels and its mount are enough to tell
    // that the test environment keeps /uploads.
    engine.docker('create', ...asLabels, '-v', 'of-the-test:/uploads', one.plan.image)
    await release(one)
    await order('a')
    // The version's test container has gone by then.
    const two = version(shop('two', '/uploads'), { liveVersion: one.plan.version })
    await release(two)
    expect(await order('b')).toBe('200 two a,b')
    // The test environment's volume is still empty: production keeps the same folder, but in a
    // volume of its own.
    expect(
      engine.docker(
        'run',
        '--rm',
        '-v',
        'of-the-test:/x',
        two.plan.image,
        'node',
        '-p',
        'fs.readdirSync("/x")',
      ),
    ).toBe('[]')
  })
})
