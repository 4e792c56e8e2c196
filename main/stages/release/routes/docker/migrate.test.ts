// Migrations on a real host: production's data has them once, whatever happens meanwhile.

import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { describeOnHost } from '../../../../../test/deploy-host'
import { config, setConfig } from '../../../../core/config'
import { Canceled } from '../../../../deploy/steps/errors'
import { server, versionsOn } from './for-tests'
import { migrate } from './migrate'

await describeOnHost('migrations on a host', host => {
  const { engine, sshCommand } = host
  const { version } = versionsOn(host)

  test('migrations run once, whatever happens to the connection, and whoever comes next waits for them', async () => {
    const [breaks, cutsOff] = ['breaks', 'cuts-off'].map(name => join(engine.folder, name)) as [
      string,
      string,
    ]
    // Two flag files make this ssh fail on demand, once each. While `breaks` exists, a connection
    // that follows the logs is killed after a second. While `cuts-off` exists, a script sent to
    // `sh -s` runs to its end, but then counts as failed. Both exit with 255, ssh's own code for a
    // lost connection, and delete their file, so the next attempt gets through.
    const unsteady = join(engine.folder, 'unsteady-ssh')
    const script = `#!/bin/sh
case "$*" in
*"docker logs --follow"*) test -e ${breaks} && broken=1;;
*"sh -s") if [ -e ${cutsOff} ]; then rm ${cutsOff}; ${sshCommand} "$@"; exit 255; fi;;
esac
if [ -z "$broken" ]; then exec ${sshCommand} "$@"; fi
rm ${breaks}
${sshCommand} "$@" & sleep 1; kill $!; exit 255
`
    writeFileSync(unsteady, script, { mode: 0o755 })
    setConfig({ ...config(), sshCommand: unsteady })
    const migrations = () =>
      engine.docker('ps', '--quiet', '--filter', 'label=plovin.migrates').split('\n').filter(Boolean)
    // Counts starts from Docker's events, not from its containers: `migrate` removes old
    // containers, and a second start must show even then.
    const starts = () =>
      engine
        .docker(
          'events',
          '--since',
          '1h',
          '--until',
          `${Math.ceil(Date.now() / 1000)}`,
          '--filter',
          'label=plovin.migrates',
          '--filter',
          'event=start',
          '--format',
          '{{.ID}}',
        )
        .split('\n')
        .filter(Boolean).length
    const soon = { secondMs: 10 }
    // Eight seconds outlast the cancel, so the next call still finds these migrations running.
    const migrationCommand = `node -e "setTimeout(() => console.log(process.env.TOKEN, 'and done'), 8000)"`
    const step = version(server(1), { migrationCommand })

    const stop = new AbortController()
    // Only this copy has the signal. `step` itself stays uncanceled for the calls below.
    const canceled = migrate({ ...step, signal: stop.signal }, soon)
    await expect.poll(migrations).toHaveLength(1)
    stop.abort()
    await expect(canceled).rejects.toThrow(Canceled)
    // Also when the application is killed, people read that production's data may have changed.
    expect(step.saved?.migrations).toBe('begun')

    writeFileSync(breaks, '')
    expect(await migrate(step, soon)).toEqual({ detail: 'Migrations run → exit 0', used: true })
    const said = step.lines.join('\n')
    expect(said).toContain('Migrations are running on testhost already: waiting for them.')
    expect(said).toContain('broke off: what has begun there goes on.')
    expect(said).toContain('a secret token and done')
    // The application died before it noted that they had run.
    await migrate(step, soon)
    // The last call found its own ended container by the mark, read exit code 0 from it and
    // started nothing.
    expect(starts()).toBe(1)

    const next = version(server(2), { migrationCommand: 'echo no such table; exit 3' })
    await expect(migrate(next, soon)).rejects.toThrow('The migrations failed: exit 3')
    expect(next.lines.join('\n')).toContain('no such table')
    expect(next.saved?.migrations).toBe('failed')
    // Also when a retry can't even start them, what they had changed by then stays.
    const { image } = next.plan
    // `docker run` fails for an image that doesn't exist. `beginMigrations` has noted 'begun' by
    // then and must put back the earlier 'failed'.
    next.plan.image = 'plovin/none:1'
    await expect(migrate(next, soon)).rejects.toThrow('The migrations can’t be started')
    expect(next.saved?.migrations).toBe('failed')
    next.plan.image = image
    // Another command gives another mark, so the next call doesn't take the failed migrations for
    // its own.
    next.migrationCommand = 'echo mended'
    // The start is cut off when the container has begun, and only its id has come back.
    writeFileSync(cutsOff, '')
    await migrate(next, soon)
    // One start each for the first release, the failing command and the mended one. The missing
    // image never started, and the repeated `docker run` after the cut only found the name taken.
    expect(starts()).toBe(3)
    expect(
      readdirSync(join(engine.folder, 'ssh/home/.plovin')).filter(name => name.includes('migrations')),
    ).toEqual([])
  })

  test('whoever cancels while they are being started finds them running', async () => {
    const begun = join(engine.folder, 'begun')
    const slow = join(engine.folder, 'slow-ssh')
    // Notes that the start is on its way, then holds it for a second: time enough to cancel in the
    // middle of it.
    const script = `#!/bin/sh
case "$*" in *"sh -s") touch ${begun}; sleep 1;; esac
exec ${sshCommand} "$@"
`
    writeFileSync(slow, script, { mode: 0o755 })
    setConfig({ ...config(), sshCommand: slow })
    const step = version(server(1), { migrationCommand: 'node -e "setTimeout(() => {}, 20000)"' })
    const stop = new AbortController()
    // The expectation is attached before the abort, so the rejection has a handler when it comes.
    const canceled = expect(migrate({ ...step, signal: stop.signal })).rejects.toThrow(Canceled)
    await expect.poll(() => existsSync(begun)).toBe(true)
    stop.abort()
    await canceled
    expect(engine.docker('ps', '--quiet', '--filter', `label=plovin.migrates=${step.project.id}`)).not.toBe(
      '',
    )
  })

  test('migrations end as they end, whatever they print, and nobody else on the host reads their command', async () => {
    const soon = { secondMs: 10 }
    // Answers the output or the error's message, so that both endings can be compared as text.
    const ends = async (migrationCommand: string) => {
      const step = version(server(migrationCommand.length), { migrationCommand })
      return migrate(step, soon).then(
        () => step.lines.join('\n'),
        (error: Error) => error.message,
      )
    }
    // Without the extra `echo` in `waitForExit`, the exit mark would stick to this unfinished line
    // and not be recognised.
    expect(await ends('printf "no end of the line"')).toContain('no end of the line')
    // The printed line resembles the exit mark, but the real one has a random UUID after the `#`.
    // So the 4 counts, not the 0.
    expect(await ends('printf "#exit 0\n"; exit 4')).toBe('The migrations failed: exit 4')

    const seen = new Set<string>()
    // Looks at the host's processes every 50 ms. The command below takes two seconds, so it is
    // seen while it runs.
    const neighbour = setInterval(() => {
      const lines = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).split('\n')
      for (const line of lines) {
        if (line.includes('production-migrations')) seen.add(line)
      }
    }, 50)
    expect(
      await ends(`WORD="it's secret" node -e 'setTimeout(() => console.log(process.env.WORD), 2000)'`),
    ).toContain("it's secret")
    clearInterval(neighbour)
    // Shows that the start was caught at all. Otherwise the next check would pass on an empty
    // list.
    expect([...seen].join('\n')).toContain('docker run')
    expect([...seen].join('\n')).not.toContain('secret')
  })
})
