// The SonarQube scanner: takes its settings where the real one does, tells the server of an analysis, and leaves word of it.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { filesIn } from './semgrep.mjs'

const PROPERTIES = 'sonar-project.properties'

export default async function scanner({ args }) {
  const { SONAR_HOST_URL, SONAR_TOKEN } = process.env
  const own = existsSync(PROPERTIES) ? readFileSync(PROPERTIES, 'utf8').split('\n') : []
  const settings = {
    'sonar.host.url': SONAR_HOST_URL,
    ...Object.fromEntries(own.filter(line => line.includes('=')).map(pair)),
    ...Object.fromEntries(args.map(arg => pair(arg.replace(/^-D/, '')))),
  }
  const project = settings['sonar.projectKey']
  const url = settings['sonar.host.url'].replace('host.docker.internal', '127.0.0.1')
  console.log(`INFO  Communicating with ${url}`)
  console.log(
    'INFO  Sensor JavaScript analysis [javascript]\nINFO  Sensor JavaScript analysis (done) | time=2ms',
  )
  const answer = await fetch(`${url}/api/ce/submit`, {
    method: 'POST',
    headers: { authorization: `Bearer ${SONAR_TOKEN}`, 'content-type': 'application/json' },
    body: JSON.stringify({ project, settings, lines: linesIn(settings['sonar.sources']) }),
  })
  if (!answer.ok) {
    const { errors } = await answer.json().catch(() => ({ errors: [{ msg: `HTTP ${answer.status}` }] }))
    console.error(`ERROR: ${errors[0].msg}`)
    console.error('ERROR: Re-run SonarScanner using the -X switch to enable full debug logging.')
    return 1
  }
  const { taskId } = await answer.json()
  console.log('INFO  Analysis report uploaded in 12ms\nINFO  ANALYSIS SUCCESSFUL')
  const folder = settings['sonar.working.directory']
  mkdirSync(folder, { recursive: true })
  writeFileSync(
    join(folder, 'report-task.txt'),
    `projectKey=${project}\nserverUrl=${url}\nceTaskId=${taskId}\n`,
  )
}

/** The scanner knows JavaScript and TypeScript. */
const linesIn = folder =>
  filesIn(folder)
    .filter(path => /\.[cm]?[jt]sx?$/.test(path))
    .flatMap(path => readFileSync(path, 'utf8').split('\n'))
    .filter(line => line.trim()).length

const pair = text => [text.slice(0, text.indexOf('=')).trim(), text.slice(text.indexOf('=') + 1).trim()]
