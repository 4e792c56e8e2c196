// The part of the SonarQube double that scans meet: its projects, the analyses that the scanner sends, and what is
// found in them. Nothing is really analysed: a test sets in `says` what the server answers, to every project the same.

import type { Hono } from 'hono'

export interface Analyses {
  /** What was sent for each new project: its key as `project`, its name, its visibility. */
  createdProjects: Record<string, string>[]
  /** From `sonar-scanner.mjs`: the scanner's settings, and how many lines of code it has read. */
  analyses: { project: string; settings: Record<string, string>; lines: number }[]
  /** What the server answers about the next analysis, and those after it. */
  says: {
    /**
     * The states of the server's work on an analysis, one for each time that it is asked. After the last it has
     * succeeded.
     */
    tasks: { status: string; errorMessage?: string }[]
    /** The quality gate: whether the analysis is good enough. */
    gate: { status: string; conditions?: object[] }
    issues: object[]
    /** How many issues the server counts, when there are more than `issues` has. */
    total?: number
    hotspots: object[]
    /** By their names. The lines of code (`ncloc`) are those that the scanner has counted, unless they stand here. */
    measures: Record<string, string>
  }
}

/** What it shares with the rest of the double. */
interface Server {
  accepts(authorization?: string): boolean
  projects: string[]
}

export function addAnalyses(app: Hono, { accepts, projects }: Server): Analyses {
  const state: Analyses = {
    createdProjects: [],
    analyses: [],
    says: { tasks: [], gate: { status: 'OK' }, issues: [], hotspots: [], measures: {} },
  }
  const errorBody = (msg: string) => ({ errors: [{ msg }] })

  for (const path of ['projects', 'components', 'ce', 'qualitygates', 'issues', 'hotspots', 'measures']) {
    app.use(`/api/${path}/*`, (c, next) =>
      accepts(c.req.header('authorization')) ? next() : Promise.resolve(c.body(null, 401)),
    )
  }

  app.post('/api/projects/create', async c => {
    const wanted = (await c.req.parseBody()) as Record<string, string>
    const key = wanted.project!
    if (projects.includes(key)) {
      return c.json(
        errorBody(`Could not create Project with key: "${key}". A similar key already exists`),
        400,
      )
    }
    state.createdProjects.push(wanted)
    projects.push(key)
    return c.json({ project: { key, visibility: wanted.visibility ?? 'public' } })
  })
  app.get('/api/components/show', c => {
    const key = c.req.query('component')!
    return projects.includes(key) ? c.json({ component: { key } }) : c.json(errorBody('Not found'), 404)
  })

  app.post('/api/ce/submit', async c => {
    const { project, settings, lines } = (await c.req.json()) as Analyses['analyses'][number]
    if (!projects.includes(project)) {
      return c.json(errorBody('You’re not authorized to analyze this project'), 403)
    }
    state.analyses.push({ project, settings, lines })
    return c.json({ taskId: `task-${state.analyses.length}` })
  })

  app.get('/api/ce/task', c => {
    const task = state.says.tasks.shift() ?? { status: 'SUCCESS' }
    return c.json({ task: { ...task, ...(task.status === 'SUCCESS' && { analysisId: c.req.query('id') }) } })
  })

  app.get('/api/qualitygates/project_status', c => c.json({ projectStatus: state.says.gate }))
  app.get('/api/issues/search', c => {
    const { issues, total = issues.length } = state.says
    const page = Number(c.req.query('p'))
    const size = Number(c.req.query('ps'))
    return c.json({ total, issues: issues.slice((page - 1) * size, page * size) })
  })
  app.get('/api/hotspots/search', c => c.json({ hotspots: state.says.hotspots }))
  app.get('/api/measures/component', c => {
    const lines = state.analyses.at(-1)?.lines
    // Without any line of code, the server doesn't have this measure at all.
    const measured = { ...(lines && { ncloc: String(lines) }), ...state.says.measures }
    const measures = Object.entries(measured).map(([metric, value]) => ({ metric, value }))
    return c.json({ component: { measures } })
  })
  return state
}
