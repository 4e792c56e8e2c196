// The part of SonarQube that scans meet: its projects, the analyses that a scanner sends, and what is said of them.

import type { Hono } from 'hono'

export interface Analyses {
  /** As they were asked for. */
  created: Record<string, string>[]
  /** From `sonar-scanner`, with its settings and how many lines of code it has read. */
  analysed: { project: string; settings: Record<string, string>; lines: number }[]
  /** What is said of the next analysis and those after it. Its task goes through the given states first. */
  says: {
    tasks: { status: string; errorMessage?: string }[]
    gate: { status: string; conditions?: object[] }
    issues: object[]
    /** When there are more than are listed. */
    total?: number
    hotspots: object[]
    measures: Record<string, string>
  }
}

interface World {
  accepts(authorization?: string): boolean
  projects: string[]
}

export function addAnalyses(app: Hono, { accepts, projects }: World): Analyses {
  const world: Analyses = {
    created: [],
    analysed: [],
    says: { tasks: [], gate: { status: 'OK' }, issues: [], hotspots: [], measures: {} },
  }
  const error = (msg: string) => ({ errors: [{ msg }] })
  for (const path of ['projects', 'components', 'ce', 'qualitygates', 'issues', 'hotspots', 'measures']) {
    app.use(`/api/${path}/*`, (c, next) =>
      accepts(c.req.header('authorization')) ? next() : Promise.resolve(c.body(null, 401)),
    )
  }

  app.post('/api/projects/create', async c => {
    const asked = (await c.req.parseBody()) as Record<string, string>
    const key = asked.project!
    if (projects.includes(key)) {
      return c.json(error(`Could not create Project with key: "${key}". A similar key already exists`), 400)
    }
    world.created.push(asked)
    projects.push(key)
    return c.json({ project: { key, visibility: asked.visibility ?? 'public' } })
  })
  app.get('/api/components/show', c => {
    const key = c.req.query('component')!
    return projects.includes(key) ? c.json({ component: { key } }) : c.json(error('Not found'), 404)
  })

  app.post('/api/ce/submit', async c => {
    const { project, settings, lines } = (await c.req.json()) as Analyses['analysed'][number]
    if (!projects.includes(project)) {
      return c.json(error('You’re not authorized to analyze this project'), 403)
    }
    world.analysed.push({ project, settings, lines })
    return c.json({ taskId: `task-${world.analysed.length}` })
  })
  app.get('/api/ce/task', c => {
    const task = world.says.tasks.shift() ?? { status: 'SUCCESS' }
    return c.json({ task: { ...task, ...(task.status === 'SUCCESS' && { analysisId: c.req.query('id') }) } })
  })
  app.get('/api/qualitygates/project_status', c => c.json({ projectStatus: world.says.gate }))
  app.get('/api/issues/search', c => {
    const { issues, total = issues.length } = world.says
    const page = Number(c.req.query('p'))
    const size = Number(c.req.query('ps'))
    return c.json({ total, issues: issues.slice((page - 1) * size, page * size) })
  })
  app.get('/api/hotspots/search', c => c.json({ hotspots: world.says.hotspots }))
  app.get('/api/measures/component', c => {
    const lines = world.analysed.at(-1)?.lines
    // Without code, the measure isn't there at all.
    const measured = { ...(lines && { ncloc: String(lines) }), ...world.says.measures }
    const measures = Object.entries(measured).map(([metric, value]) => ({ metric, value }))
    return c.json({ component: { measures } })
  })
  return world
}
