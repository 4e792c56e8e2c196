/*
 * Drives one running double from outside, over HTTP with `fetch` and with the real git, and
 * compares what comes back with what GitHub would say. The tests share that double, its token, a
 * temporary folder and the log, but each works on repositories of its own names. Within a test the
 * order of the calls matters, because looking at a check or a run moves it on. The last test
 * searches the whole log, so a call in an earlier test that no route answers makes it fail too.
 */
import { execFile } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readCalls } from '../log'
import { type GitHubDouble, startGitHub } from '.'

const folder = mkdtempSync(join(tmpdir(), 'github-'))
const log = join(folder, 'calls.jsonl')
let github: GitHubDouble
let token: string

beforeAll(async () => {
  github = await startGitHub({ folder: join(folder, 'github'), log })
  token = github.issueToken().access_token
})
afterAll(async () => {
  // The double closes first, as its repositories, git settings and log lie in the folder that goes
  // next.
  await github.close()
  rmSync(folder, { recursive: true })
})

/** Calls the REST interface as somebody who is signed in. */
async function ask(method: string, path: string, body?: unknown, headers = {}) {
  // The caller's headers come last, so they can replace the shared token. The key has to be lower
  // case for that: with `Authorization` as well, `fetch` would join both values into one header.
  const response = await fetch(github.env.PLOVIN_GITHUB_API_URL + path, {
    method,
    headers: { authorization: `Bearer ${token}`, ...headers },
    body: body === undefined ? undefined : JSON.stringify(body),
  })
  const text = await response.text()
  // An empty answer, such as the 204 of a dispatch, stays an empty string, since `JSON.parse`
  // would throw on it.
  return { status: response.status, headers: response.headers, body: text && JSON.parse(text) }
}

/** Runs the real git. With `credentials` null it has no token. */
async function git(args: string[], credentials: string | null = token) {
  // The token takes the password's place, after the colon, where the git host looks for it. With
  // null this text is still built, but a GIT_CONFIG_COUNT of 0 makes git ignore it.
  const header = `AUTHORIZATION: basic ${btoa(`x-access-token:${credentials}`)}`
  // When git fails, the promise rejects with git's error output in its message, which the tests on
  // failing clones compare. Prompts are off, so a missing token ends in an error and doesn't wait
  // for somebody to type.
  const { stdout } = await promisify(execFile)('git', args, {
    cwd: folder,
    env: {
      ...process.env,
      ...github.env,
      GIT_TERMINAL_PROMPT: '0',
      GIT_ASKPASS: '',
      GIT_CONFIG_COUNT: credentials ? '1' : '0',
      GIT_CONFIG_KEY_0: 'http.https://github.com/.extraheader',
      GIT_CONFIG_VALUE_0: header,
    },
  })
  return stdout
}

/**
 * Left out, `credentials` is undefined and `git` falls back on the shared token; null goes through
 * and means none.
 */
const clone = (name: string, target: string, credentials?: string | null) =>
  git(['clone', '--quiet', `https://github.com/${name}.git`, target], credentials)

test('a pushed branch becomes a pull request, is checked, and lands as a merge commit', async () => {
  const created = await ask('POST', '/orgs/acme/repos', { name: 'shop', private: true, auto_init: true })
  expect(created).toMatchObject({ status: 201, body: { full_name: 'acme/shop', default_branch: 'main' } })
  const repository = github.repository('acme/shop')
  repository.checks.push([{ name: 'build', conclusion: ['failure', 'success'], log: 'Error: no\nbye' }])

  // Somebody pushes a branch with a page.
  await clone('acme/shop', 'shop')
  // The author comes with each call, because `github.env` puts another file in place of the global
  // git settings of whoever runs the tests.
  const gitInShop = (...args: string[]) =>
    git(['-C', 'shop', '-c', 'user.name=Ana', '-c', 'user.email=ana@example.com', ...args])
  await gitInShop('switch', '--quiet', '--create', 'phase')
  writeFileSync(join(folder, 'shop/page.html'), 'x'.repeat(2_000_000))
  await gitInShop('add', '--all')
  await gitInShop('commit', '--quiet', '--message', 'Add a page')
  await gitInShop('push', '--quiet', 'origin', 'phase')

  const request = { title: 'Phase 1', head: 'phase', base: 'main', draft: true }
  const { body: pull } = await ask('POST', '/repos/acme/shop/pulls', request)
  // It is clean although it is a draft and its check hasn't passed: the state comes only from
  // conflicts and, in a strict repository, from being behind.
  expect(pull).toMatchObject({
    number: 1,
    draft: true,
    state: 'open',
    mergeable_state: 'clean',
    changed_files: 1,
  })
  const again = await ask('POST', '/repos/acme/shop/pulls', request)
  expect(again).toMatchObject({
    status: 422,
    body: { errors: [{ message: expect.stringContaining('already exists') }] },
  })

  // Its check fails, and is run again.
  const lookAtCheck = async () => {
    const { body } = await ask('GET', `/repos/acme/shop/commits/${pull.head.sha}/check-runs`)
    return body.check_runs[0]
  }
  // Each look moves the check one step on, so they have to run one after the other, as the awaits
  // in this list do.
  const looks = [await lookAtCheck(), await lookAtCheck(), await lookAtCheck()]
  expect(looks.map(({ status, conclusion }) => `${status} ${conclusion}`)).toEqual([
    'queued null',
    'in_progress null',
    'completed failure',
  ])
  const { body: runs } = await ask('GET', `/repos/acme/shop/actions/runs?head_sha=${pull.head.sha}`)
  expect(runs.workflow_runs).toMatchObject([{ event: 'push', conclusion: 'failure' }])
  await ask('POST', `/repos/acme/shop/actions/runs/${runs.workflow_runs[0].id}/rerun-failed-jobs`)
  // The new run has a check with another id, so one remembered from before doesn't lead to it.
  expect((await lookAtCheck()).id).not.toBe(looks[0].id)

  // A draft can't be merged, nor can another commit than the last one. Of two merges at once, one succeeds.
  const merge = (sha: string) =>
    ask('PUT', '/repos/acme/shop/pulls/1/merge', {
      commit_title: 'Merge phase 1',
      commit_message: 'Approved.',
      sha,
    })
  // The right commit is sent, so the draft is the only reason to refuse. Drafts are refused before
  // commits are compared, so the 409 below can only be seen once it is ready.
  expect((await merge(pull.head.sha)).status).toBe(405)
  await ask('POST', '/graphql', { query: 'markPullRequestReadyForReview', variables: { id: pull.node_id } })
  expect((await merge('0'.repeat(40))).status).toBe(409)
  const answers = await Promise.all([merge(pull.head.sha), merge(pull.head.sha)])
  // Either may win, hence the sorting. The loser gets 405 whether it finds the base moved at
  // `update-ref` or the pull request merged already.
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 405])
  const merged = answers.find(({ status }) => status === 200)!
  // The parents' order counts: first the old end of main, then the branch's commit.
  expect(await repository.git('log', '-1', '--format=%H %P|%B', 'main')).toMatch(
    new RegExp(`^${merged.body.sha} \\w+ ${pull.head.sha}\\|Merge phase 1\n\nApproved.`),
  )
  expect((await ask('GET', '/repos/acme/shop/pulls/1')).body).toMatchObject({ state: 'closed', merged: true })
})

test('a pull request follows its branches', async () => {
  const repository = await github.addRepository('acme/branches', { 'a.txt': 'a' })
  await repository.commit({ 'a.txt': 'ours' }, { branch: 'phase' })
  await ask('POST', '/repos/acme/branches/pulls', { title: 'Phase', head: 'phase', base: 'main' })
  const read = async () => (await ask('GET', '/repos/acme/branches/pulls/1')).body

  // Both branches have now changed the same line since their common commit, so no merged tree can
  // be made.
  await repository.commit({ 'a.txt': 'theirs' })
  expect(await read()).toMatchObject({ mergeable: false, mergeable_state: 'dirty' })

  // With the same text on both sides the conflict is gone. The two commits are "ours" and "theirs"
  // on `phase`.
  const sha = await repository.commit({ 'a.txt': 'theirs' }, { branch: 'phase' })
  expect(await read()).toMatchObject({ mergeable_state: 'clean', head: { sha }, commits: 2 })

  // Main still has one commit that `phase` lacks. That was so before as well, but counts only in a
  // strict repository.
  repository.strict = true
  expect(await read()).toMatchObject({ mergeable_state: 'behind' })
})

test('a dispatched workflow runs and publishes what it deployed', async () => {
  const repository = await github.addRepository('acme/deploys', {
    '.github/workflows/deploy.yml': 'name: Deploy\non: workflow_dispatch\n',
  })
  repository.dispatches.push({ deployment: { environment: 'test', url: 'https://shop.example' } })
  const path = '/repos/acme/deploys'

  expect((await ask('GET', `${path}/actions/workflows`)).body.workflows).toMatchObject([{ name: 'Deploy' }])
  const started = await ask('POST', `${path}/actions/workflows/deploy.yml/dispatches`, { ref: 'main' })
  expect(started.status).toBe(204)
  // The dispatch answers without a body, so the run's id has to be looked up.
  const { body } = await ask('GET', `${path}/actions/workflows/deploy.yml/runs?event=workflow_dispatch`)
  const [{ id, head_sha: sha }] = body.workflow_runs
  // Reading the single run moves it on. The deployment is asked for after the third read, when the
  // run has completed.
  for (const status of ['queued', 'in_progress', 'completed']) {
    expect((await ask('GET', `${path}/actions/runs/${id}`)).body.status).toBe(status)
  }
  const [deployment] = (await ask('GET', `${path}/deployments?sha=${sha}`)).body
  expect((await ask('GET', `${path}/deployments/${deployment.id}/statuses`)).body).toMatchObject([
    { environment_url: 'https://shop.example' },
  ])
})

test('git hears what it would hear from GitHub', async () => {
  await github.addRepository('acme/old', { 'Ünï çödé/a b.txt': 'text' })
  github.moveRepository('acme/old', 'acme/new')
  expect((await ask('GET', '/repos/acme/old/branches?per_page=1')).body).toEqual([{ name: 'main' }])
  // The old name is answered with a 301, which git follows by itself.
  await clone('acme/old', 'moved')
  expect(readFileSync(join(folder, 'moved/Ünï çödé/a b.txt'), 'utf8')).toBe('text')

  await expect(clone('acme/new', 'x', null)).rejects.toThrow('could not read Username')
  // Only the POST is planned, so the clone's opening GET succeeds and the connection breaks in the
  // middle of a later answer.
  github.plan('POST /acme/new.git/git-upload-pack', 'break')
  await expect(clone('acme/new', 'x')).rejects.toThrow('fatal:')
  github.removeRepository('acme/new')
  // The folder `x` can be named again, since git removes what a failed clone has created.
  await expect(clone('acme/new', 'x')).rejects.toThrow(
    "repository 'https://github.com/acme/new.git/' not found",
  )
})

test('signs in by a code for what was asked, and renews a token once', async () => {
  const { PLOVIN_GITHUB_LOGIN_URL: login, PLOVIN_GITHUB_CLIENT_ID: client } = github.env
  const post = async (path: string, sent: Record<string, string>) => {
    const body = new URLSearchParams({ client_id: String(client), ...sent })
    return (await fetch(login + path, { method: 'POST', body })).json()
  }

  const { device_code } = await post('/device/code', { scope: 'repo' })
  const grant = { device_code, grant_type: 'urn:ietf:params:oauth:grant-type:device_code' }
  // A plan is used up by one call, so the same grant succeeds when it is sent again.
  github.plan('POST /oauth/access_token', { body: { error: 'authorization_pending' } })
  expect(await post('/oauth/access_token', grant)).toEqual({ error: 'authorization_pending' })

  const { refresh_token } = await post('/oauth/access_token', grant)
  const renewal = { refresh_token, grant_type: 'refresh_token' }
  const { access_token } = await post('/oauth/access_token', renewal)
  expect(await post('/oauth/access_token', renewal)).toMatchObject({ error: 'bad_refresh_token' })

  // The renewed token is sent in place of the shared one, to show that the scope asked for with
  // the code outlives the renewal.
  const user = await ask('GET', '/user', undefined, { authorization: `Bearer ${access_token}` })
  expect(user.headers.get('x-oauth-scopes')).toBe('repo')
})

test('what it doesn’t know stands out in the log', async () => {
  expect((await ask('GET', '/gists')).status).toBe(404)
  // The request is logged twice, on arrival and when no route takes it; only the second entry is
  // marked.
  expect(readCalls(log).filter(({ unknown }) => unknown)).toEqual([
    { double: 'github', call: 'GET /gists', unknown: true },
  ])
})
