// GitHub's REST interface over the double's repositories, as far as the application uses it. Answers have the fields
// that it reads, with GitHub's own refusals. Whoever has a token may do everything, and nothing is ever refused for too
// many requests unless a test plans it.

import type { Context, Hono } from 'hono'
import {
  describePullRequest,
  mergePullRequest,
  openPullRequest,
  type PullRequest,
  Refused,
} from './pull-requests'
import type { Repository } from './repository'
import type { GitHubState } from './state'
import {
  describeChecks,
  describeRun,
  dispatch,
  jobLog,
  lookAt,
  rerunFailed,
  runsOf,
  workflowsOf,
} from './workflow-runs'

type Variables = { repository: Repository }
type Api = Hono<{ Variables: Variables }>
type RepositoryContext = Context<{ Variables: Variables }>

/**
 * The order of registration counts, since Hono runs what matches in that order: first the token is
 * checked, then the repository is looked up, and the routes come last.
 */
export function addApi(app: Api, state: GitHubState): void {
  // Handlers and their helpers refuse by throwing `Refused` from wherever they are, and here it
  // becomes the JSON answer. `errors` is left out when there are none, and other errors are thrown
  // on. The cast only satisfies the types: the real status is sent.
  app.onError((error, c) => {
    if (!(error instanceof Refused)) throw error
    const { status, message, errors } = error
    return c.json({ message, ...(errors && { errors }) }, status as 422)
  })

  app.use(async (c, next) => {
    // Without a header, or with another scheme than Bearer, `token` is undefined, and it is up to
    // `state.accepts` to decide about that.
    const token = /^Bearer (.+)$/i.exec(c.req.header('authorization') ?? '')?.[1]
    if (!state.accepts(token)) return c.json({ message: 'Bad credentials' }, 401)
    await next()
    c.header('x-oauth-scopes', state.scopesOf(token).join(', '))
  })

  // Finds the repository. Whoever comes by an old name is sent on, as GitHub does it.
  app.use('/repos/:owner/:name/*', async (c, next) => {
    const { owner = '', name = '' } = c.req.param()
    const repository = state.find(owner, name)
    if (repository) {
      c.set('repository', repository)
      return next()
    }
    // The old names are looked up in small letters, so the keys of `moved` have to be written that
    // way.
    const moved = state.moved.get(`${owner}/${name}`.toLowerCase())
    if (!moved) throw new Refused(404, 'Not Found')
    const { pathname, search } = new URL(c.req.url)
    // Drops the empty part before the first slash, "repos", the owner and the name. From
    // `/repos/old/shop/pulls/7` remains `pulls/7`: two parts, so the address climbs three times,
    // which leads back to `/repos/`, and goes on with the new full name.
    const [, , , , ...rest] = pathname.split('/')
    // Relative, since this part of the double doesn't know the address that it is reached at.
    const address = `../${'../'.repeat(rest.length)}${[moved.fullName, ...rest].join('/')}${search}`
    // A client may turn a redirected POST into a GET after 301. 307 makes it repeat the same
    // method and body.
    return c.redirect(address, c.req.method === 'GET' ? 301 : 307)
  })

  app.get('/user', c => c.json({ ...state.user, avatar_url: `https://github.com/${state.user.login}.png` }))
  app.get('/user/orgs', c => {
    const organizations = state.organizations.map(login => ({ login }))
    return sendPage(c, organizations)
  })
  app.get('/user/repos', c => sendPage(c, state.repositories.map(describe)))

  const createRepository = async (c: Context, owner: string) => {
    const { name, private: isPrivate, description, auto_init } = await c.req.json()
    // Checked before anything is added, so a name that is taken leaves the state as it was.
    if (state.find(owner, name)) {
      throw new Refused(422, 'Repository creation failed.', [
        { resource: 'Repository', field: 'name', message: 'name already exists on this account' },
      ])
    }
    const files = auto_init ? { 'README.md': `# ${name}\n` } : undefined
    const repository = await state.add(`${owner}/${name}`, files)
    // A request that doesn't say `private: true` makes a public repository.
    repository.private = isPrivate === true
    repository.description = description ?? null
    return c.json(describe(repository), 201)
  }
  app.post('/user/repos', c => createRepository(c, state.user.login))
  app.post('/orgs/:organization/repos', c => {
    const { organization } = c.req.param()
    // The name has to be written exactly as in the state, capitals included.
    if (!state.organizations.includes(organization)) throw new Refused(404, 'Not Found')
    return createRepository(c, organization)
  })

  // GitHub offers this one step in its other interface alone.
  app.post('/graphql', async c => {
    // The query isn't parsed: it is enough that the mutation's name occurs in its text. The pull
    // request's id has to come in `variables`, as one written into the query itself isn't seen.
    const { query, variables } = await c.req.json()
    if (!query.includes('markPullRequestReadyForReview')) return c.notFound()
    // The path names no repository here, so the pull requests of all of them are searched.
    const pull = state.repositories
      .flatMap(({ pullRequests }) => pullRequests)
      .find(({ nodeId }) => nodeId === variables.id)
    if (!pull) {
      // GraphQL reports its errors in the body, so the status stays 200 and a client has to look
      // at `errors`.
      return c.json({
        data: null,
        errors: [{ message: `Could not resolve to a node with the global id of '${variables.id}'` }],
      })
    }
    pull.draft = false
    return c.json({ data: { markPullRequestReadyForReview: { pullRequest: { isDraft: false } } } })
  })

  addContents(app)
  addPullRequests(app)
  addChecks(app)
  addWorkflows(app)
  addDeployments(app)
}

/** Where each repository's own routes begin. */
const repo = '/repos/:owner/:name'

function addContents(app: Api): void {
  app.get(repo, c => c.json(describe(c.var.repository)))
  app.get(`${repo}/branches`, async c => {
    // `lstrip=2` removes "refs/heads/" and keeps further slashes: "refs/heads/fix/login" becomes
    // "fix/login". Without branches the output is empty, and splitting that gives one empty name,
    // which the filter below removes.
    const names = await c.var.repository.git('for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads')
    const branches = names
      .split('\n')
      .filter(Boolean)
      .map(name => ({ name }))
    return sendPage(c, branches)
  })
  // The pattern `.+` lets the path contain slashes, which a plain parameter would stop at.
  app.get(`${repo}/contents/:path{.+}`, async c => {
    const { repository } = c.var
    const path = c.req.param('path')
    // Git's own way to name a file at a commit, as "main:src/index.ts".
    const object = `${c.req.query('ref') ?? repository.defaultBranch}:${path}`
    // Git fails alike for an unknown ref and for a path that isn't there, so both end as 404.
    const type = await repository.git('cat-file', '-t', object).catch(() => null)
    if (!type) throw new Refused(404, 'Not Found')
    if (type === 'tree') {
      // Git lists the names as they are inside the folder, so the folder's path is put in front:
      // "index.ts" in "src" becomes "src/index.ts".
      const names = await repository.git('ls-tree', '--name-only', object)
      return c.json(names.split('\n').map(name => ({ name, path: `${path}/${name}` })))
    }
    // GitHub breaks the text into lines.
    const content = Buffer.from(await repository.output('cat-file', '-p', object)).toString('base64')
    return c.json({ type: 'file', encoding: 'base64', path, content: content.replace(/.{60}/g, '$&\n') })
  })
  app.post(`${repo}/git/refs`, async c => {
    const { repository } = c.var
    const { ref, sha } = await c.req.json()
    // The commit has to exist and the ref must not: `update-ref` alone would move an existing
    // branch instead of refusing.
    if (!(await repository.sha(sha))) throw new Refused(422, 'Object does not exist')
    if (await repository.sha(ref)) throw new Refused(422, 'Reference already exists')
    await repository.git('update-ref', ref, sha)
    return c.json({ ref, object: { sha } }, 201)
  })
  app.get(`${repo}/compare/:range{.+}`, async c => {
    const [from = '', to = ''] = decodeURIComponent(c.req.param('range')).split('...')
    const counts = await c.var.repository
      .git('rev-list', '--left-right', '--count', `${from}...${to}`)
      .catch(() => {
        throw new Refused(404, 'Not Found')
      })
    // Git counts the commits that only the left side has, then those that only the right side has.
    // For `main...topic`, "2\t3" means that topic is 2 behind and 3 ahead: "diverged".
    const [behind = 0, ahead = 0] = counts.split('\t').map(Number)
    return c.json({ status: comparisonOf(ahead, behind), ahead_by: ahead, behind_by: behind })
  })
}

function comparisonOf(ahead: number, behind: number): string {
  if (ahead && behind) return 'diverged'
  if (behind) return 'behind'
  return ahead ? 'ahead' : 'identical'
}

function addPullRequests(app: Api): void {
  app.get(`${repo}/pulls`, async c => {
    const { repository } = c.var
    const { head, base, state = 'open' } = c.req.query()
    // `head` is asked for with its owner, as "ada:topic", while the pull request keeps the branch
    // alone. The filter makes a new list, so reversing it below leaves the repository's own order
    // untouched.
    const pulls = repository.pullRequests.filter(
      pull =>
        (!head || head === `${repository.owner}:${pull.head}`) &&
        (!base || base === pull.base) &&
        (state === 'all' || state === pull.state),
    )
    return sendPage(c, await Promise.all(pulls.reverse().map(pull => describePullRequest(repository, pull))))
  })
  app.post(`${repo}/pulls`, async c => {
    const { repository } = c.var
    const pull = await openPullRequest(repository, await c.req.json())
    return c.json(await describePullRequest(repository, pull), 201)
  })
  app.get(`${repo}/pulls/:number`, async c => {
    const { repository } = c.var
    const pull = pullOf(c)
    const description = await describePullRequest(repository, pull)
    // The same address gives the changes, to whoever asks for that format.
    if (!c.req.header('accept')?.includes('diff')) return c.json(description)
    // Three dots compare with the commit where the branches parted, so what the base has gained
    // since then doesn't show up as a change.
    return c.text(await repository.output('diff', `refs/heads/${pull.base}...${pull.headSha}`))
  })
  app.patch(`${repo}/pulls/:number`, async c => {
    const { title, body, state } = await c.req.json()
    // Fields that weren't sent are dropped, or `Object.assign` would overwrite the stored ones
    // with undefined. A null that was sent is kept, so it can empty the body.
    const changes = Object.entries({ title, body, state }).filter(([, value]) => value !== undefined)
    const pull = Object.assign(pullOf(c), Object.fromEntries(changes))
    return c.json(await describePullRequest(c.var.repository, pull))
  })
  app.put(`${repo}/pulls/:number/merge`, async c => {
    const { merge_method: method, commit_title: title, commit_message: message, sha } = await c.req.json()
    const merged = await mergePullRequest(c.var.repository, pullOf(c), { method, title, message, sha })
    return c.json({ merged: true, sha: merged, message: 'Pull Request successfully merged' })
  })
  app.get(`${repo}/pulls/:number/reviews`, c => sendPage(c, pullOf(c).reviews))
}

function addChecks(app: Api): void {
  app.get(`${repo}/commits/:sha/check-runs`, async c => {
    const { repository } = c.var
    const runs = await runsOf(repository, c.req.param('sha'))
    // Whoever reads further pages has looked only once.
    if ((c.req.query('page') ?? '1') === '1') {
      // Comes before the checks are described, so the answer shows the runs as they are after this
      // look.
      for (const run of runs) lookAt(repository, run)
    }
    const checks = runs.flatMap(run => describeChecks(repository, run))
    // `total_count` covers all pages: of 45 checks, page 2 holds 15 at the usual size, and the
    // count still says 45.
    return c.json({ total_count: checks.length, check_runs: onPage(c, checks) })
  })
  app.get(`${repo}/commits/:sha/status`, c => {
    // A status without a `sha` belongs to every commit. The `sha` is taken out of the answer
    // below.
    const statuses = c.var.repository.statuses.filter(({ sha }) => !sha || sha === c.req.param('sha'))
    return c.json({ state: 'pending', statuses: statuses.map(({ sha, ...shown }) => shown) })
  })
}

function addWorkflows(app: Api): void {
  app.get(`${repo}/actions/workflows`, async c => {
    const workflows = await workflowsOf(c.var.repository)
    return c.json({ workflows: workflows.map(({ id, name, path }) => ({ id, name, path, state: 'active' })) })
  })
  app.post(`${repo}/actions/workflows/:file/dispatches`, async c => {
    const { ref } = await c.req.json()
    await dispatch(c.var.repository, c.req.param('file'), ref)
    return c.body(null, 204)
  })

  /** Without `file`, those of all workflows. */
  const listRuns = async (c: RepositoryContext, file?: string) => {
    const { repository } = c.var
    const { head_sha: sha, event, per_page: pageSize = '30' } = c.req.query()
    // A workflow goes by its id or its file's name. The slash in the comparison keeps "deploy.yml"
    // from also matching "pre-deploy.yml".
    const runs = (sha ? await runsOf(repository, sha) : repository.runs).filter(
      ({ workflow, ...run }) =>
        (!event || run.event === event) &&
        (!file || String(workflow.id) === file || workflow.path.endsWith(`/${file}`)),
    )
    // Unlike asking for a single run, listing them doesn't call `lookAt`.
    const shown = runs.slice(0, Number(pageSize)).map(run => describeRun(repository, run))
    return c.json({ total_count: runs.length, workflow_runs: shown })
  }
  app.get(`${repo}/actions/workflows/:file/runs`, c => listRuns(c, c.req.param('file')))
  app.get(`${repo}/actions/runs`, c => listRuns(c))
  app.get(`${repo}/actions/runs/:id`, c => {
    const run = runOf(c)
    lookAt(c.var.repository, run)
    return c.json(describeRun(c.var.repository, run))
  })
  app.post(`${repo}/actions/runs/:id/rerun-failed-jobs`, c => {
    rerunFailed(runOf(c))
    return c.json({}, 201)
  })
  app.get(`${repo}/actions/jobs/:id/logs`, c => {
    const log = jobLog(c.var.repository, Number(c.req.param('id')))
    // Compared with null, so that an empty log is still sent as a log.
    if (log === null) throw new Refused(404, 'Not Found')
    return c.text(log)
  })
}

function addDeployments(app: Api): void {
  // Where a deployment is reached stands only in its statuses.
  app.get(`${repo}/deployments`, c => {
    const { deployments } = c.var.repository
    return c.json(
      deployments.filter(({ sha }) => sha === c.req.query('sha')).map(({ url, ...shown }) => shown),
    )
  })
  app.get(`${repo}/deployments/:id/statuses`, c => {
    const { fullName, deployments } = c.var.repository
    const deployment = deployments.find(({ id }) => String(id) === c.req.param('id'))
    // The log of the job that has deployed, whether or not that names an address.
    const target_url = `https://github.com/${fullName}/actions/runs/1/job/2`
    // An unknown deployment gives an empty list, not a 404.
    return c.json(deployment ? [{ state: 'success', environment_url: deployment.url, target_url }] : [])
  })
}

/**
 * Gives the stored object itself, so changes to it last. The number is compared as text: "7" finds
 * 7, while "07" or "abc" ends as 404. It throws instead of returning nothing, so callers needn't
 * check.
 */
function pullOf(c: RepositoryContext): PullRequest {
  const pull = c.var.repository.pullRequests.find(({ number }) => String(number) === c.req.param('number'))
  if (!pull) throw new Refused(404, 'Not Found')
  return pull
}

function runOf(c: RepositoryContext) {
  const run = c.var.repository.runs.find(({ id }) => String(id) === c.req.param('id'))
  if (!run) throw new Refused(404, 'Not Found')
  return run
}

/**
 * Names each field that is sent, so that what else a repository holds, such as its runs and pull
 * requests, stays out of the answer.
 */
function describe({ id, owner, name, fullName, ...repository }: Repository) {
  return {
    id,
    name,
    full_name: fullName,
    owner: { login: owner },
    html_url: `https://github.com/${fullName}`,
    clone_url: `https://github.com/${fullName}.git`,
    ssh_url: `git@github.com:${fullName}.git`,
    default_branch: repository.defaultBranch,
    private: repository.private,
    description: repository.description,
    language: 'TypeScript',
    created_at: repository.createdAt,
    pushed_at: repository.pushedAt,
  }
}

const sendPage = (c: Context, items: unknown[]) => c.json(onPage(c, items))

/** The part of a list that was asked for. Where there are several pages, a header says where the last one is. */
function onPage(c: Context, items: unknown[]) {
  const size = Number(c.req.query('per_page') ?? 30)
  const page = Number(c.req.query('page') ?? 1)
  // 45 items at 30 a page make 2 pages. An empty list makes 0, so it gets no header.
  const lastPage = Math.ceil(items.length / size)
  if (lastPage > 1) {
    // Starts from the request's own address, so filters and `per_page` stay in the link. The
    // header is set while the argument of `c.json` is worked out, thus before the response is
    // built.
    const url = new URL(c.req.url)
    url.searchParams.set('page', String(lastPage))
    c.header('link', `<${url}>; rel="last"`)
  }
  // Pages count from 1: page 2 at 30 takes items 30 to 59. A page behind the last one is empty.
  return items.slice((page - 1) * size, page * size)
}
