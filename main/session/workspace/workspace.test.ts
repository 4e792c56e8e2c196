/*
 * Runs the choice of a workspace, its members and the user's role against test services, whose
 * database the tests change directly to bring about what another person or an older service would
 * cause. Most tests sign in and then call `home`, which resolves the workspace and thereby selects
 * it. The selection, the remembered roles and the list of running work belong to modules, not to a
 * test, so what a test subscribes or fills is undone through `onTestFinished`.
 */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { newId } from '../../../services/house'
import { remember as rememberSecret } from '../../core/process'
import { guardWork, type WorkItem } from '../../core/work-guard'
import { must, strangeService, type TestServices, testServices } from '../for-tests'
import { onSessionChange } from '../id-token'
import { listProjects } from '../service/projects'
import { create, list, onWorkspaceSwitch, resolve, select } from './access'
import { onAccessLost } from './access-lost'
import {
  activeUser,
  activeWorkspaceId,
  forgetActiveWorkspace,
  holdWorkspace,
  inWorkspace,
  selectedWorkspaceId,
} from './active'
import { invite, members, remove, rename, setRole } from './members'
import { may } from './membership'
import { onRoleChanged } from './role'

/**
 * The guard gets a function that returns this same array, so a test starts work by pushing an item
 * and ends it by emptying the array. It must be changed in place, not replaced.
 */
const work: WorkItem[] = []
guardWork(() => work)

async function signedIn(): Promise<TestServices> {
  const services = await testServices()
  // Signing in again thereby drops the selection, which the tests below rely on when they expect
  // no workspace or user until the next `resolve`. The subscription hands back its own removal,
  // which runs when the test ends.
  onTestFinished(onSessionChange(forgetActiveWorkspace))
  return services
}

async function home() {
  // Besides answering, `resolve` selects the workspace. That is why some tests call `home` without
  // using what it returns.
  const access = must(await resolve())
  if (access.status !== 'ready') throw new Error(access.status)
  return access.me
}

/** The services make one workspace an installation; an older one may have more. */
async function secondWorkspace({ db }: TestServices, userId: string) {
  const id = newId('wks')
  const at = new Date().toISOString()
  await db.insertInto('workspaces').values({ id, name: 'Lab', created_at: at, updated_at: at }).execute()
  await db
    .insertInto('members')
    .values({
      id: newId('mbr'),
      workspace_id: id,
      user_id: userId,
      email: 'ines@example.com',
      role: 'reviewer',
      joined_at: at,
    })
    .execute()
  return id
}

/**
 * Reads the file itself rather than asking the module that writes it, so the tests see what a
 * restart would find.
 */
const choices = ({ userData }: TestServices) =>
  JSON.parse(readFileSync(join(userData, 'workspace.json'), 'utf8'))

test('a second member joins by an invite, loses access, and is told so once', async () => {
  const services = await signedIn()
  const { workspace } = await home()
  const lost = vi.fn()
  onTestFinished(onAccessLost(lost))

  await services.addPerson('ben@example.com')
  await services.signIn('ben@example.com')
  expect(selectedWorkspaceId()).toBeNull()
  expect(must(await resolve())).toEqual({ status: 'invitation_required' })

  await services.signIn('ines@example.com')
  await home()
  // Makes Ada's address a known secret. The invite below must still send it unchanged, which
  // `exact` in `invite` sees to.
  rememberSecret('SMTP_USER', 'ada@example.com')
  // Three addresses go in and two members come out: Ben's differ only in case, and the leading
  // blank gives an empty word.
  expect(await invite(' Ben@example.com, ada@example.com;ben@example.com', 'reviewer')).toMatchObject({
    data: [{ email: 'ben@example.com', role: 'reviewer' }, { email: 'ada@example.com' }],
  })
  // Eve comes first and is invited before Ben is refused, hence “Invited 1”. Her invite stays, so
  // she is in the list of members further down, while Ada is removed before that.
  expect(await invite('eve@example.com ben@example.com', 'admin')).toMatchObject({
    error: {
      code: 'conflict',
      message: 'Invited 1; ben@example.com is already a member or has a pending invite.',
    },
  })

  const ada = must(await members()).find(member => member.email === 'ada@example.com')
  expect(must(await setRole(ada?.id ?? '', 'product_builder')).role).toBe('product_builder')
  expect(must(await remove(ada?.id ?? ''))).toBeNull()

  await services.signIn('ben@example.com')
  const me = await home()
  expect(me).toMatchObject({ workspace: { id: workspace?.id }, membership: { role: 'reviewer' } })
  expect(await rename('Mine')).toMatchObject({ error: { code: 'forbidden' } })
  expect(must(await members()).map(member => member.email)).toEqual([
    'ben@example.com',
    'eve@example.com',
    'ines@example.com',
  ])

  // Ben's membership ends behind the application's back. The next request of any kind, here for
  // the projects, finds out, and that clears both the selection and the choice on disk.
  await services.db.deleteFrom('members').where('email', '=', 'ben@example.com').execute()
  expect(await listProjects()).toMatchObject({ error: { code: 'workspace_access_denied' } })
  expect(lost.mock.calls).toEqual([[workspace?.id]])
  expect(selectedWorkspaceId()).toBeNull()
  expect(choices(services)).not.toHaveProperty(me.user.id)
  // Whoever asks for the workspace deals with the refusal: no second word of it.
  holdWorkspace(workspace?.id ?? null)
  expect(must(await resolve())).toEqual({ status: 'invitation_required' })
  expect(lost).toHaveBeenCalledOnce()
})

test('a session that was ended elsewhere is told of at the next request, and not by the check that follows', async () => {
  const { db } = await signedIn()
  const { workspace } = await home()
  const lost = vi.fn()
  onTestFinished(onAccessLost(lost))
  // Ends the session in the database, while the application still believes that it is signed in.
  // Both requests below are refused, but the listener hears of the first alone.
  await db.deleteFrom('sessions').execute()
  expect(await listProjects()).toMatchObject({ error: { code: 'unauthorized' } })
  expect(await resolve()).toMatchObject({ error: { code: 'unauthorized' } })
  expect(lost.mock.calls).toEqual([[workspace?.id]])
})

test('the next answer tells of another role, once, whichever way it went', async () => {
  const { db } = await signedIn()
  await home()
  const changed = vi.fn()
  onTestFinished(onRoleChanged(changed))
  must(await listProjects())
  // The first role noted for a user and workspace has nothing to be compared with, and later
  // answers naming the same one are no change either.
  expect(changed).not.toHaveBeenCalled()
  for (const [index, role] of (['reviewer', 'product_builder'] as const).entries()) {
    // Without a condition this changes every member, which here is the signed-in user. Neither of
    // the two roles may rename the workspace, so the refusal is the first answer to name the new
    // role.
    await db.updateTable('members').set({ role }).execute()
    // A refusal tells it, too.
    expect(await rename('Mine')).toMatchObject({ error: { code: 'forbidden' } })
    must(await listProjects())
    expect((await home()).membership?.role).toBe(role)
    // Three answers in each round name the same role, but `noteRole` tells of it at the first: one
    // call after the first round, two after the second.
    expect(changed).toHaveBeenCalledTimes(index + 1)
  }

  // An answer without a role leaves the last one noted, so the count stays at two.
  await strangeService(() => ({ body: '{"data":[]}' }))
  must(await listProjects())
  expect(changed).toHaveBeenCalledTimes(2)
})

test('a switch is remembered for each user, and work under way stays where it began', async () => {
  const services = await signedIn()
  const me = await home()
  const first = me.workspace?.id ?? ''
  const second = await secondWorkspace(services, me.user.id)
  expect(must(await list()).map(({ id, isCurrent }) => [id, isCurrent])).toEqual([
    [first, true],
    [second, false],
  ])
  // Noted before the switch, as `activeWorkspaceId` asks of work that goes on. The timer started
  // inside `inWorkspace` keeps that scope, so it reads the first workspace even if the selection
  // has changed when it fires.
  const begun = activeWorkspaceId()
  const later = inWorkspace(
    begun,
    () => new Promise(resolve => setTimeout(() => resolve(activeWorkspaceId()), 20)),
  )

  expect(must(await select(second))).toMatchObject({
    status: 'ready',
    me: { workspace: { id: second }, workspaces: [{ isCurrent: false }, { isCurrent: true }] },
  })
  expect(await later).toBe(first)
  // The inner null doesn't inherit the outer workspace: its own scope holds no id, so the lookup
  // falls through to the selected one, the second.
  expect(inWorkspace(first, () => inWorkspace(null, activeWorkspaceId))).toBe(second)
  expect(choices(services)[me.user.id].workspaceId).toBe(second)

  await services.signIn('ines@example.com')
  // The new session has cleared the selection, and with it the user. Both return with `home`,
  // which finds the second workspace through the choice on disk.
  expect(activeUser()).toBeNull()
  expect((await home()).workspace?.id).toBe(second)

  // The remembered workspace no longer admits the user. `home` then falls back to the first one,
  // and the file must name that from then on.
  await services.db.deleteFrom('members').where('workspace_id', '=', second).execute()
  await services.signIn('ines@example.com')
  expect((await home()).workspace?.id).toBe(first)
  expect(choices(services)[me.user.id].workspaceId).toBe(first)
})

test('a check that is answered after a switch tells of the workspace that was chosen', async () => {
  const services = await signedIn()
  const me = await home()
  const second = await secondWorkspace(services, me.user.id)
  const switched = new EventTarget()
  const { fetch } = globalThis
  // Holds back the answer to one request, that of the check, until the switch is done. The real
  // `fetch` was taken out beforehand, as calling the global one here would go through the spy
  // again.
  const slow = vi.spyOn(globalThis, 'fetch').mockImplementationOnce(async (...request) => {
    const answer = await fetch(...request)
    await once(switched, 'done')
    return answer
  })
  onTestFinished(() => slow.mockRestore())
  const check = resolve()
  // The check's request must be out before the switch begins, or the request of `select` could be
  // the one that is held back.
  await vi.waitFor(() => expect(slow).toHaveBeenCalled())
  must(await select(second))
  switched.dispatchEvent(new Event('done'))
  expect(must(await check)).toMatchObject({ me: { workspace: { id: second } } })
  expect(selectedWorkspaceId()).toBe(second)

  // Both start without waiting for each other. Each succeeds, and the one asked for last stays
  // selected.
  const switches = [select(me.workspace?.id), select(second)]
  expect((await Promise.all(switches)).map(({ ok }) => ok)).toEqual([true, true])
  expect(selectedWorkspaceId()).toBe(second)
})

test('a switch is refused while stages work, and comes back from a workspace that is closed', async () => {
  const services = await signedIn()
  const me = await home()
  const steps: string[] = []
  // Runs before the old workspace is left, so `activeWorkspaceId` still gives the old id. The
  // function it returns is called when the switch fails, to take back what was done on leaving.
  onWorkspaceSwitch(async () => {
    steps.push(`left ${activeWorkspaceId()}`)
    return () => void steps.push('came back')
  })
  onTestFinished(() => onWorkspaceSwitch(async () => () => {}))

  work.push({ projectId: 'prj_1', project: 'Shop', stage: 7, activity: 'Running the unit tests' })
  // Runs even when an expectation fails, since an item left behind would block the switches of
  // later tests.
  onTestFinished(() => void work.splice(0))
  expect(await select('wks_other')).toMatchObject({
    error: {
      code: 'work_running',
      message:
        'Stage 07 · Shop — Running the unit tests is still running in this workspace. Wait for it to finish or stop it, then switch workspaces.',
    },
  })
  work.splice(0)
  // Running work is looked at first: a switch refused for it hasn't begun to leave.
  expect(steps).toEqual([])
  expect(await select('wks_other')).toMatchObject({
    error: { code: 'workspace_access_denied', message: 'You’re no longer a member of this workspace.' },
  })
  expect(steps).toEqual([`left ${me.workspace?.id}`, 'came back'])
  expect(selectedWorkspaceId()).toBe(me.workspace?.id)
  // With the services stopped, the failure is reported as one of the network and not as lost
  // access.
  await services.stop()
  expect(await select('wks_other')).toMatchObject({ error: { code: 'network_error' } })
  await services.start()
})

test.each([
  ['an empty name', () => create('  '), 'Enter a name for the workspace.'],
  ['no address', () => invite(' ,; ', 'admin'), 'Enter at least one e-mail address.'],
  ['half an address', () => invite('a@b.c eve@host', 'admin'), '“eve@host” isn’t an e-mail address.'],
  ['an unknown role', () => invite('a@b.c', 'owner'), 'Pick a role for the invite.'],
  ['no workspace', () => select('../x'), 'Pick a workspace.'],
])('%s is refused before anything is sent', async (_, ask, message) => {
  expect(await ask()).toEqual({ ok: false, error: { code: 'validation_failed', message } })
})

test('where the services name only the role, it tells what the user may do', async () => {
  // The answer has no `permissions`, so `readMe` derives them from the role. `may` would give null
  // if the request had failed, so the false for deploying is a real no.
  await strangeService(() => ({
    status: 200,
    body: JSON.stringify({ data: { membership: { id: 'mbr_1', role: 'reviewer' } } }),
  }))
  expect(await Promise.all([may('canDeploy'), may('canComment')])).toEqual([false, true])
})
