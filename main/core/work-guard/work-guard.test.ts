/*
 * Runs the work guard against a fake shell and a fake pipeline service, with real child processes
 * where a program has to be stopped. A test first prepares a temporary user data folder, often
 * with the ledger of an earlier process in it, and then calls `start()`, which loads the guard's
 * modules anew as a restart would. `ready()` carries the closing of old runs through, and the
 * outcome is read from the service's runs and requests, from the ledgers left in the folder and
 * from the shell. What has to lie in the folder must be written before `start()`, because the
 * earlier ledgers are looked for there.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { nameUntilWhole } from '../../../common/node/replace-file'
import { fakeShell } from '../for-tests/fake-shell'
import { fail, ok } from '../result'
import type { WorkItem } from '.'
import type { RunService } from './interruptions'

/** The id that this computer has given itself. */
const HERE = 'this computer'

let userData: string

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'plovin-guard-'))
  // The guard tells its own runs by this id: a run whose `drive.device` is another one must stay
  // untouched.
  writeFileSync(join(userData, 'metrics-device.json'), JSON.stringify({ deviceId: HERE }))
})
afterEach(() => rmSync(userData, { recursive: true, force: true }))

const item: WorkItem = { projectId: 'prj_1', project: 'Shop', stage: 6, runId: 'run_1', workspaceId: 'wks_1' }
/**
 * The two messages tell a crash from a quit, so the tests compare them word for word.
 */
const CRASHED = 'Interrupted: Plovin closed unexpectedly while this stage was running.'
const QUIT = 'Interrupted: Plovin was quit while this stage was running.'

/** A pipeline service with these runs, which this computer works on where they don't say otherwise; `refuse` is the code that every request is answered with. */
function fakeService(runs: Record<string, { status: string; [field: string]: unknown }>) {
  // Shared by `inWorkspace`, which sets it, and `send`, which writes it into the request log.
  let workspace: string | undefined
  const service = {
    runs,
    requests: [] as string[],
    refuse: null as string | null,
    // The request is logged before `refuse` is looked at, so refused requests count too. A log
    // entry reads "PATCH /runs/run_1 in wks_1 as run_1:1", where the last part is the `x-drive`
    // header.
    async send(method: string, path: string, body?: object, headers?: Record<string, string>) {
      const drive = headers?.['x-drive']
      service.requests.push(`${method} ${path} in ${workspace}${drive ? ` as ${drive}` : ''}`)
      if (service.refuse) return fail(service.refuse, 'No.')
      // A path without "/runs/" in it stays whole and is itself the key.
      // "/projects/prj_1/stages/3/runs?limit=1" therefore finds the entry that a test has stored
      // under that very path.
      const id = path.replace('/runs/', '')
      // The change goes into the test's own record, so a closed run can be read from
      // `service.runs` afterwards. The run must exist there, or `Object.assign` throws.
      if (method === 'PATCH') Object.assign(runs[id]!, body)
      // The run's own fields come last and win over the defaults. A run with `drive: null` is thus
      // answered without a drive, while one that names none belongs to this computer.
      return ok({ data: { id, drive: { number: 1, device: HERE }, ...runs[id] } })
    },
    inWorkspace<T>(id: string | undefined, run: () => T): T {
      // The workspace isn't put back after `run`, so a request is logged with the one that was set
      // last.
      workspace = id
      return run()
    },
    activeWorkspaceId: () => 'wks_active',
    tellEnd: async () => 'told' as const,
  }
  // `satisfies` checks the shape but keeps the wider type, through which the tests reach `runs`,
  // `requests` and `refuse`.
  return service satisfies RunService
}

/** A fresh start of the application, as far as the guard can tell. */
async function start(service?: RunService) {
  // Modules keep their state in variables, such as the list of probes. Without the reset the work
  // of one test would still be reported in the next. The imports below must come after it, so that
  // the guard and `setShell` share the same new modules.
  vi.resetModules()
  const { setShell } = await import('../shell')
  const { run } = await import('../process/run')
  const guard = await import('.')
  const shell = fakeShell(userData)
  setShell(shell)
  // A moment ahead: whole seconds decide whether a process is older than this start.
  const found = await guard.initInterruptions(userData, service, Date.now() + 2000)
  // This follows `initInterruptions`, so listeners that a test adds to the shell after `start()`
  // come later than the guard's own.
  guard.registerWorkGuard()
  return { ...guard, shell, run, found }
}

const ledgers = () => readdirSync(userData).filter(name => name.startsWith('in-flight-'))
const ledgerOf = (pid: number) => join(userData, `in-flight-${pid}.json`)
const read = (pid: number) => JSON.parse(readFileSync(ledgerOf(pid), 'utf8'))

/**
 * Writes what an earlier process would have left. The fields of `ledger` replace the defaults,
 * which describe a process that started in 2020, didn't quit and had nothing in hand.
 */
function leaveLedger(pid: number, ledger: object) {
  const old = { pid, startedAt: '2020-01-01T00:00:00.000Z', quit: false, runs: [], children: [], pending: [] }
  writeFileSync(ledgerOf(pid), JSON.stringify({ ...old, ...ledger }))
}

const run = (runId: string) => ({ runId, projectId: 'prj_1', stage: 6, since: '2020-01-01T00:00:00.000Z' })
/**
 * Linux gives out no process number above 2 ** 22 = 4194304, so 4194305 can't belong to a process
 * that runs.
 */
const noSuchPid = 2 ** 22 + 1

/** Starts the application in a process of its own, which dies as soon as it works on a run. */
async function crash(): Promise<number[]> {
  // `JSON.stringify` makes a quoted literal of the path, which can then stand in the script as
  // source text, whatever characters it has.
  const fixture = JSON.stringify(join(import.meta.dirname, 'earlier-process.fixture.ts'))
  // Plain Node is started here, so Vite has to load the TypeScript module and what it imports.
  const script = `await (await import('vite')).runnerImport(${fixture})`
  const env = { ...process.env, USER_DATA: userData }
  const earlier = spawn(process.execPath, ['--input-type=module', '-e', script], { env, stdio: 'inherit' })
  // Registered before the wait, so that a process that doesn't die by itself is stopped even when
  // the test times out.
  onTestFinished(() => void earlier.kill('SIGKILL'))
  await once(earlier, 'exit')
  // The earlier process has left two process numbers in files of the user data folder. They are
  // read only after its exit, when nothing more can be written by it.
  const left = ['child', 'server'].map(name => Number(readFileSync(join(userData, name), 'utf8')))
  onTestFinished(() => left.forEach(end))
  return left
}

function end(pid: number) {
  try {
    // `process.kill` throws when no process has this number, which is the usual case after a test
    // that went well.
    process.kill(pid, 'SIGKILL')
  } catch {
    // It has ended, as it should.
  }
}

async function isRunning(pid: number): Promise<boolean> {
  const { listProcesses } = await import('../process/processes')
  // A process that has ended stays in the list as `<defunct>` until its parent collects it, and
  // that counts as ended here.
  return (await listProcesses()).some(found => found.pid === pid && !found.command.includes('<defunct>'))
}

test('after a crash the run is closed, and a program that had only just begun is stopped with all that it had started', async () => {
  const left = await crash()
  // Both programs must have outlived the crash, or the check after `ready()` would prove nothing.
  expect(await Promise.all(left.map(isRunning))).toEqual([true, true])

  const service = fakeService({ run_1: { status: 'running' } })
  const { found, ready } = await start(service)
  expect(found.pending).toBe(1)
  await ready()
  expect(await Promise.all(left.map(isRunning))).toEqual([false, false])
  expect(service.runs.run_1).toMatchObject({
    status: 'failed',
    error: { code: 'interrupted', message: CRASHED },
  })
  // The run is asked for before it is changed, and the change names the drive that was just read:
  // number 1, the default of the fake service.
  expect(service.requests).toEqual(['GET /runs/run_1 in wks_1', 'PATCH /runs/run_1 in wks_1 as run_1:1'])
  // The ledger files may go a moment after `ready()` has resolved, hence the wait.
  await vi.waitFor(() => expect(ledgers()).toEqual([]))
})

test('a run goes on that another computer works on, and one ends that only this one has begun', async () => {
  // Every run gets a stage of its own, because a run without an id can be found only by its
  // project and stage.
  const begun = (runId: string | null, stage: number) => ({ ...run(''), runId, stage })
  leaveLedger(noSuchPid, {
    runs: [
      begun('run_taken', 1),
      begun('run_ours', 2),
      begun(null, 3),
      begun(null, 4),
      begun('run_brought_on', 5),
    ],
  })
  // The request for the newest run of a stage. The fake service keys its answer by this path,
  // which is how a null `runId` in the ledger leads to `run_begun` and `run_waiting`.
  const newest = (stage: number) => `/projects/prj_1/stages/${stage}/runs?limit=1`
  const service = fakeService({
    run_taken: { status: 'running', drive: { number: 4, device: 'another' } },
    run_ours: { status: 'running', drive: { number: 2, device: HERE } },
    // Another computer has got so far with it that it waits for a person.
    run_brought_on: { status: 'running', drive: null },
    [newest(3)]: { id: 'run_begun', status: 'queued', drive: { number: 1, device: HERE } },
    run_begun: { status: 'queued' },
    // Nobody has taken it yet.
    [newest(4)]: { id: 'run_waiting', status: 'queued', drive: null },
  })
  const { ready } = await start(service)
  await ready()
  // Of five ledger entries two are closed, those whose drive is held by this computer. The drive's
  // number is passed on as it was read, 2 and 1. The entries name no workspace, hence "in
  // undefined".
  expect(service.requests.filter(request => request.startsWith('PATCH'))).toEqual([
    'PATCH /runs/run_ours in undefined as run_ours:2',
    'PATCH /runs/run_begun in undefined as run_begun:1',
  ])
  // The runs that were left alone are settled as well and must not keep a ledger alive.
  await vi.waitFor(() => expect(ledgers()).toEqual([]))
})

test('what an earlier process has left is no reason to end what is worked on now', async () => {
  leaveLedger(noSuchPid, { runs: [run('run_1')] })
  const service = fakeService({ run_1: { status: 'running' } })
  // The refusal keeps `run_1` waiting to be closed, until this process itself has taken up the
  // same run.
  service.refuse = 'network_error'
  const { ready, guardWork, noteWork, sessionChanged } = await start(service)
  await ready()
  guardWork(() => [item])
  // The new work has to be noted before the service answers again. Otherwise the old entry could
  // still close the run that is now being worked on.
  noteWork()
  service.refuse = null
  sessionChanged()
  await ready()
  expect(service.runs.run_1!.status).toBe('running')
})

test('every earlier ledger is taken over but that of a process that still runs', async () => {
  // A real process is needed, because the guard compares the ledger with the processes that run.
  // Its `startedAt` is the present, so process and ledger fit together.
  const live = spawn('sleep', ['60'])
  onTestFinished(() => void live.kill())
  leaveLedger(live.pid!, { startedAt: new Date().toISOString(), runs: [run('run_live')] })
  // After a restart of the machine this process may have the number of an earlier one.
  leaveLedger(process.pid, { runs: [run('run_crashed')] })
  // An entry that an earlier start had already taken over and couldn't close. Its run is paused by
  // now, and so it must stay as it is.
  const pending = { ...run('run_paused'), cause: 'crash', foundAt: new Date().toISOString() }
  leaveLedger(noSuchPid, { quit: true, runs: [run('run_quit')], pending: [pending], children: null })
  // JSON that breaks off halfway must not keep the other ledgers from being taken over. The last
  // expectation shows that this file is gone too.
  writeFileSync(join(userData, 'in-flight-1.json'), '{"runs": [{"ru')

  const service = fakeService({
    run_live: { status: 'running' },
    run_crashed: { status: 'running' },
    run_quit: { status: 'running' },
    run_paused: { status: 'running', pauseMode: 'after_task' },
  })
  const { ready } = await start(service)
  await ready()
  expect(service.runs).toMatchObject({
    run_live: { status: 'running' },
    run_crashed: { status: 'failed', error: { message: CRASHED } },
    run_quit: { status: 'failed', error: { message: QUIT } },
    run_paused: { status: 'running' },
  })
  await vi.waitFor(() => expect(ledgers()).toEqual([`in-flight-${live.pid}.json`]))
})

test('a run that can’t be closed yet waits: for the next sign-in, or for a while before it is tried again', async () => {
  leaveLedger(noSuchPid, { runs: [run('run_1')] })
  const service = fakeService({ run_1: { status: 'running' } })
  service.refuse = 'unauthorized'
  const { ready, sessionChanged } = await start(service)
  await ready()
  // The entry has moved from the old ledger to `pending` in this process's own, so it would
  // outlast another crash.
  expect(read(process.pid).pending).toMatchObject([{ runId: 'run_1', cause: 'crash' }])

  service.refuse = 'network_error'
  await ready()
  // However many requests there were up to here, another `ready()` straight afterwards must add
  // none.
  const asked = service.requests.length
  await ready()
  expect(service.requests).toHaveLength(asked)

  service.refuse = null
  // A changed session ends the wait at once, so the next `ready()` tries again without any time
  // passing.
  sessionChanged()
  await ready()
  expect(service.runs.run_1!.status).toBe('failed')
  expect(ledgers()).toEqual([])
})

test('a run that couldn’t be closed for a week is forgotten', async () => {
  // Eight days, one more than the week for which an entry is kept.
  const foundAt = new Date(Date.now() - 8 * 24 * 60 * 60_000).toISOString()
  leaveLedger(noSuchPid, { pending: [{ ...run('run_1'), cause: 'crash', foundAt }] })
  const service = fakeService({})
  service.refuse = 'not_found'
  const { ready } = await start(service)
  await ready()
  await vi.waitFor(() => expect(ledgers()).toEqual([]))
})

test('what can’t be saved, as on a full disk, is not deleted either', async () => {
  leaveLedger(noSuchPid, { runs: [run('run_1')] })
  // A folder stands where the new ledger is written before it gets its final name, so the write
  // fails much as on a full disk.
  mkdirSync(nameUntilWhole(ledgerOf(process.pid)))
  const { ready } = await start()
  await ready()
  // Nothing signals that a file was not deleted, so the test gives a wrong deletion 100 ms to
  // happen.
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(existsSync(ledgerOf(noSuchPid))).toBe(true)
})

describe('quitting while a stage works', () => {
  // Sets up a quit with something to lose: a window, one work item that lasts until `stop` is
  // called, and a child process that would run for ten minutes.
  async function work(service?: RunService) {
    const guard = await start(service)
    const { shell } = guard
    const window = shell.windows.create()
    let working = true
    guard.guardWork(
      () => (working ? [item] : []),
      () => {
        working = false
      },
    )
    const child = guard.run('sleep', ['600'])
    const steps: string[] = []
    // These stand for other parts of the application that act on a quit. `steps` has to stay empty
    // until the user has agreed, and then shows their order.
    shell.app.on('before-quit', () => void steps.push('presence offline'))
    shell.app.on('will-quit', () => void steps.push('drivers aborted'))
    // `child` is a promise inside an object, so awaiting `work()` doesn't wait for the program to
    // end.
    return { ...guard, window, child, steps, isWorking: () => working }
  }

  test('the user may keep working: nothing else of the quit happens, and the question is asked once', async () => {
    const { shell, steps, isWorking, child } = await work()
    let answer = (_button: number) => {}
    // The answer is held back, so that the second quit and the closing of the window arrive while
    // the question is still open.
    shell.answers.push(new Promise<number>(resolve => (answer = resolve)))
    shell.app.quit()
    shell.app.quit()
    shell.windows.all()[0]!.close()
    await vi.waitFor(() => expect(shell.warnings).toHaveLength(1))
    // Button 0 keeps working and button 1 quits, as the later answers show.
    answer(0)
    await new Promise(resolve => setTimeout(resolve, 50))
    expect([steps, isWorking(), shell.ended, shell.windows.all().length]).toEqual([[], true, false, 1])

    // A question that could not be shown is no consent.
    shell.answers.push(Promise.reject(new Error('No display.')))
    shell.app.quit()
    await new Promise(resolve => setTimeout(resolve, 50))
    expect([isWorking(), shell.ended]).toEqual([true, false])

    // Agrees at last, so that the child process ends with the test.
    shell.answers.push(1)
    shell.app.quit()
    await child
  })

  test('a question that outlives its work is taken back, and the application ends', async () => {
    // Faked before `start()`, so that the guard's intervals run on the test's clock. `setTimeout`
    // stays real, and the short waits below depend on it.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
    onTestFinished(() => void vi.useRealTimers())
    const { shell, guardWork } = await start()
    let work = [item]
    guardWork(() => work)
    shell.answers.push(new Promise(() => {}))
    shell.app.quit()
    await vi.waitFor(() => expect(shell.warnings).toHaveLength(1))
    // The next stage begins by itself.
    work = []
    vi.advanceTimersByTime(10_000)
    work = [item]
    vi.advanceTimersByTime(60_000)
    await new Promise(resolve => setTimeout(resolve, 50))
    expect(shell.ended).toBe(false)
    work = []
    vi.advanceTimersByTime(20_000)
    await vi.waitFor(() => expect(shell.ended).toBe(true))
  })

  test.each(['quit', 'close'])(
    '%s: once confirmed, runs are closed, work and child processes stop, and it ends',
    async way => {
      const service = fakeService({ run_1: { status: 'running' } })
      const { shell, window, child, steps } = await work(service)
      // The window is held while work runs, and without that hold closing it would not lead to the
      // question.
      await vi.waitFor(() => expect(window.held).toBe(true))
      shell.answers.push(1)
      if (way === 'quit') shell.app.quit()
      else window.close()
      expect((await child).exitSignal).toBe('SIGTERM')
      await vi.waitFor(() => expect(shell.ended).toBe(true))
      // The run is closed with the message for a quit, and as nothing is left over for a next
      // start, no ledger remains either.
      expect(service.runs.run_1).toMatchObject({ status: 'failed', error: { message: QUIT } })
      expect(steps).toEqual(['presence offline', 'drivers aborted'])
      expect(window.held).toBe(false)
      expect(ledgers()).toEqual([])
    },
  )

  test('once the display is gone with its window, nobody is left to ask, and the work ends in good order', async () => {
    const service = fakeService({ run_1: { status: 'running' } })
    const { shell, child, steps } = await work(service)
    // The same failed question kept the application open in an earlier test, where a window was
    // still there. With no window left it counts as a yes.
    shell.windows.all = () => []
    shell.answers.push(Promise.reject(new Error('No display.')))
    shell.app.quit()
    expect((await child).exitSignal).toBe('SIGTERM')
    await vi.waitFor(() => expect(shell.ended).toBe(true))
    expect(service.runs.run_1).toMatchObject({ status: 'failed', error: { message: QUIT } })
    expect(steps).toEqual(['presence offline', 'drivers aborted'])
  })

  test('work that has something to put in order gets its time, and the window stays', async () => {
    const { shell, guardWork, child } = await work()
    // This work has no `stop` and lasts until `rest` is emptied. Its 60 seconds are an upper
    // limit: after 4 seconds the application still waits, yet it ends soon after the work does,
    // without using up the minute.
    let rest: WorkItem[] = [{ projectId: 'prj_2', project: 'Till', stage: 10, windDownMs: 60_000 }]
    guardWork(() => rest)
    shell.answers.push(1)
    shell.app.quit()
    await new Promise(resolve => setTimeout(resolve, 4000))
    expect([shell.ended, shell.windows.all().length]).toEqual([false, 1])
    rest = []
    await child
    await vi.waitFor(() => expect(shell.ended).toBe(true))
  })

  test('a run that can’t be closed in time is left to the next start', async () => {
    const service = fakeService({ run_1: { status: 'running' } })
    service.refuse = 'network_error'
    const { shell, child } = await work(service)
    shell.answers.push(1)
    shell.app.quit()
    await child
    await vi.waitFor(() => expect(shell.ended).toBe(true))
    // `quit: true` stays in the ledger, so the next start can give the run the message for a quit
    // and not the one for a crash. The child has ended and is no longer listed.
    expect(read(process.pid)).toMatchObject({ quit: true, runs: [{ runId: 'run_1' }], children: [] })
  })
})

test('a quit while no stage works asks nothing, and ends the programs that still run', async () => {
  const { shell, run } = await start()
  shell.windows.create()
  const child = run('sleep', ['600'])
  shell.app.quit()
  // Nothing is awaited between the quit and this check: without work the quit must go through at
  // once.
  expect([shell.ended, shell.warnings]).toEqual([true, []])
  expect((await child).exitSignal).toBe('SIGTERM')
})

test('the computer stays awake while work runs', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { shell, guardWork } = await start()
  let work = [item]
  guardWork(() => work)
  // Each step sets the work and lets five seconds pass. The count stays at 1 in the second step,
  // so work that goes on doesn't ask to stay awake twice, and it falls to 0 once the work is gone.
  const awake = [work, work, []].map(now => {
    work = now
    vi.advanceTimersByTime(5000)
    return shell.awake
  })
  expect(awake).toEqual([1, 1, 0])
})
