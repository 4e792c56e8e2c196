// The product that agents make when no test has planned anything else: a guest book with two features. What each stage
// asks for is here in the form that the stage wants, and all of it agrees: the same features are in its SPEC.md, its
// build plan and its scenarios. Its server really runs, on Node.js alone, but keeps no greetings, and lets in whoever
// signs in.

export const SIGN_THE_BOOK = {
  id: 'sign-the-book',
  name: 'Sign the book',
  description: 'Guests leave a greeting.',
}
export const HOST_SIGN_IN = {
  id: 'host-sign-in',
  name: 'Host sign-in',
  description: 'The host signs in to look after the book.',
}

/** What the agent asks the user before it writes anything. */
export const QUESTIONS = {
  questions: [
    {
      id: 'q1',
      title: 'Primary audience',
      question: 'Who uses this first?',
      kind: 'single',
      options: ['Hosts', 'Guests'],
      other: true,
      optional: false,
    },
  ],
}

export const BRAINSTORM = `# Guest book

Guests of a small hotel leave a greeting; the host looks after the book.

## Who it is for
Hosts of small hotels, and their guests.
`

export const SPEC = `# Guest book — SPEC

Guests of a small hotel leave a greeting on a page that the host looks after.

## Scope
One page with the greetings, and a sign-in for the host.

## Requirements
Ids are never changed or used again.

### Greetings
#### R-01 ${SIGN_THE_BOOK.name} (must)
A guest leaves a greeting and sees it on the page.

### Host
#### R-02 ${HOST_SIGN_IN.name} (must)
The host signs in with a name and a password.
`

const plannedFeature = (feature, { effort, dependsOn }) => ({
  ...feature,
  priority: 'must',
  phase: 1,
  effort,
  dependsOn,
  rationale: 'The book is nothing without it.',
  acceptance: [`“${feature.name}” works from the first page.`],
})

export const FEATURES = {
  summary: 'A guest book with a sign-in for its host.',
  features: [
    plannedFeature(SIGN_THE_BOOK, { effort: 'S', dependsOn: [] }),
    plannedFeature(HOST_SIGN_IN, { effort: 'M', dependsOn: [SIGN_THE_BOOK.id] }),
  ],
}

/** One of the looks that the user chooses from. `primary` and `accent` are also the colors of its logo mark. */
const direction = (id, name, primary, accent) => ({
  id,
  name,
  summary: 'Calm colors on light',
  rationale: 'It looks like paper that many hands have written on.',
  markPrompt: `A flat open book in ${primary} and ${accent} on a plain pure white background, no text.`,
  markColors: [primary, accent],
  colors: [
    { name: 'Ink', role: 'Primary', hex: primary },
    { name: 'Ribbon', role: 'Accent', hex: accent },
    { name: 'Night', role: 'Text', hex: '#111827' },
    { name: 'Paper', role: 'Surface', hex: '#FAFAF7' },
  ],
  typography: { heading: { font: 'Lora', weight: 700 }, body: { font: 'Inter', weight: 400 } },
  spacing: 8,
  radius: 6,
})

export const IDENTITY = {
  brief: { category: 'Hospitality', audience: 'Hosts and their guests', tone: ['warm', 'calm', 'honest'] },
  samples: {
    heading: 'Every guest leaves a line',
    body: 'Open the book, write your greeting, and read the others.',
  },
  directions: [
    direction('A', 'Open book', '#1D4ED8', '#F97316'),
    direction('B', 'Ribbon', '#065F46', '#D97706'),
    direction('C', 'Seal', '#7C2D12', '#0E7490'),
  ],
}

const phase = (number, name, feature) => ({
  number,
  name,
  goal: `“${feature.name}” can be used.`,
  weeks: 1,
  features: [feature.id],
  exitCriteria: [`“${feature.name}” works on the test environment.`],
  risks: [],
})

export const BUILD_PLAN = {
  summary: 'First the book itself, then its host.',
  team: '1 reviewer + an AI coding agent',
  checkpoints: 'end of each phase',
  stack: ['Node.js', 'HTML'],
  phases: [phase(1, 'Book', SIGN_THE_BOOK), phase(2, 'Host', HOST_SIGN_IN)],
  assumptions: [{ id: 'one-book', text: 'There is one book for the whole hotel.' }],
  estimates: [{ stage: 6, hours: 80, basis: '2 developers × 1 week' }],
}

const SERVER = `import { createServer } from 'node:http'

const page = body => '<!doctype html><html lang="en"><title>Guest book</title>' + body
const PAGES = {
  '/': page('<h1>Guest book</h1><a href="/sign-in">Sign in</a>'),
  '/sign-in': page('<h1>Sign in</h1><form method="post"><input name="user" aria-label="User">' +
    '<input name="password" type="password" aria-label="Password"><button>Sign in</button></form>'),
  '/health': 'ok',
}

createServer((request, response) => {
  const found = PAGES[request.url]
  const signedIn = request.method === 'POST' && request.url === '/sign-in'
  response.writeHead(found ? 200 : 404, { 'content-type': 'text/html; charset=utf-8' })
  response.end(signedIn ? page('<h1>Welcome back</h1>') : (found ?? 'Not found'))
}).listen(Number(process.env.PORT ?? 3000), '0.0.0.0', function () {
  console.log('Listening on port ' + this.address().port)
})
`

const PACKAGE = {
  name: 'guest-book',
  private: true,
  type: 'module',
  scripts: { start: 'node server.js' },
}

/** The whole repository, by paths. */
export const CODE = {
  'server.js': SERVER,
  'package.json': `${JSON.stringify(PACKAGE, null, 2)}\n`,
  Dockerfile:
    'FROM node:20-alpine\nWORKDIR /app\nCOPY . .\nUSER node\nEXPOSE 3000\nCMD ["node", "server.js"]\n',
  '.dockerignore': '.git\nnode_modules\n.env*\n',
  '.env.example': '# Where the server listens\nPORT=3000\n',
}

/** Each begins on the first page. */
const scenario = (id, feature, name, ...steps) => ({
  id,
  feature,
  name,
  as: 'visitor',
  steps: [{ action: 'goto', path: '/' }, ...steps],
})

/** What is tried on the test environment, and which requirement each scenario is for. */
export const VALIDATION = {
  locale: 'en',
  signIn: null,
  scenarios: [
    scenario('S-01', SIGN_THE_BOOK.name, 'The book opens', { action: 'expect_text', text: 'Guest book' }),
    scenario(
      'S-02',
      HOST_SIGN_IN.name,
      'The host finds the way in',
      { action: 'click', text: 'Sign in' },
      { action: 'expect_text', text: 'Password' },
    ),
  ],
  requirements: [
    { id: 'R-01', text: SIGN_THE_BOOK.name, scenarioIds: ['S-01'] },
    { id: 'R-02', text: HOST_SIGN_IN.name, scenarioIds: ['S-02'] },
  ],
}
