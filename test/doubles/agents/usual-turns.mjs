// What an agent does in a turn that no test has planned. It knows the prompts of our application's stages by a mark in
// each, and answers in the form that the stage asks for, with the same sample product every time. That is enough to
// take a project from its premise to production. What a user asks for beyond that is written down in a note, and not
// really done.

import { existsSync, readFileSync } from 'node:fs'
import { picture } from './picture.mjs'
import {
  BRAINSTORM,
  BUILD_PLAN,
  CODE,
  FEATURES,
  IDENTITY,
  QUESTIONS,
  SPEC,
  VALIDATION,
} from './sample-product.mjs'
import { drawScreens, importScreens } from './screen-flow.mjs'

// ── Steps that many turns have ───────────────────────────────────────────────────────────────────────────────────────

const SPECS = '.vask/specs'

/** `content` is a text, or what is written as JSON. */
const writeFile = (path, content) => ({
  write: path,
  content: typeof content === 'string' ? content : `${JSON.stringify(content, null, 2)}\n`,
})

const sayJson = value => ({ say: `Here it is.\n\n\`\`\`json\n${JSON.stringify(value, null, 2)}\n\`\`\`` })

const askQuestions = {
  say: `One question first.\n\n\`\`\`plovin-questions\n${JSON.stringify(QUESTIONS)}\n\`\`\``,
}

const writeSpec = [writeFile(`${SPECS}/SPEC.md`, SPEC), { say: 'The SPEC is written.' }]
const writeBrainstorm = [
  writeFile(`${SPECS}/brainstorm.md`, BRAINSTORM),
  { say: 'The brainstorm is written.' },
]

/** A reviewer that hasn't looked at the code isn't believed. */
const LOOK_AROUND = { tool: { name: 'Glob', input: { pattern: '*' }, output: 'README.md' } }

// ── Which turn it is ─────────────────────────────────────────────────────────────────────────────────────────────────

/**
 * Marks of the prompt or of the instructions, and what gives the steps: a function that gets the match, the prompt and
 * the instructions. The first mark that is found decides.
 */
const TURNS = [
  [/Reply with exactly the text (\S+)/, ([, text]) => [{ say: text }]],

  [/^\/?vask[:-]start\b|`\/vask:start/, () => [askQuestions]],
  [/^\/?vask[:-]spec\b|`\/vask:spec/, () => writeSpec],
  [/^My answers:/, () => (existsSync(`${SPECS}/brainstorm.md`) ? writeSpec : writeBrainstorm)],
  [/^Change request for \.vask\/specs\/SPEC\.md: (.+)/, ([, request]) => changeSpec(request)],

  [/stage 02 — Features/, () => [writeFile(`${SPECS}/features.json`, FEATURES), { say: 'Two features.' }]],
  [/stage 03 — Visual identity/, designIdentity],
  [/stage 04 — Screen flow, in import mode/, importScreens],
  [/stage 04 — Screen flow/, drawScreens],
  [
    /stage 05 — Phase breakdown/,
    () => [writeFile(`${SPECS}/build-plan.json`, BUILD_PLAN), { say: 'Two phases.' }],
  ],

  [/^Prepare phase \d+ · /, planPhase],
  [/^Implement VASK task VASK-(\d+) — (.+) \(/, ([, number, title]) => buildTask(number, title)],
  [/^The user wrote to you about VASK-(\d+)/, ([, number]) => buildTask(number, 'What the user asked for')],
  [
    /^(?:You finished|Earlier in this build phase, VASK task) /,
    () => [{ say: 'It is in the code as you see it.' }],
  ],
  // The agent has said all that it had to say.
  [/^Your last message doesn’t say how your work has ended/, () => []],
  [/^Fix pull request #(\d+) \(/, ([, number]) => fix(`pull request ${number}`)],
  [
    /^Bring (?:phase \d+ · .*|the fixes) .*with what others have pushed/,
    () => fix('what others have pushed'),
  ],
  [/^Fix this finding in “/, () => fix('the finding')],
  [/as the fixer of stage 09/, () => fix('the scenario')],

  [/the reviewer of stage 07 \(Testing\)/, () => [LOOK_AROUND, sayJson(review())]],
  [/^A test deployment of “/, () => [sayJson(DIAGNOSIS)]],
  [
    /as the agent of stage 08/,
    () => [sayJson({ reply: 'The deployment is as it should be.', kind: 'answer' })],
  ],
  [/as the planner of stage 09/, () => [sayJson(VALIDATION)]],
  [/as the verifier of stage 09/, (_, prompt) => [sayJson(checkRequirements(prompt))]],
  // The one of stage 07, which looks again at what an earlier review has found.
  [/\bverifier\b/, (_, prompt) => [LOOK_AROUND, sayJson(verdicts(prompt))]],
  [/as the release-notes writer of stage 10/, (_, prompt) => [sayJson(releaseNotes(prompt))]],
  [/## The human said/, () => [{ say: 'I look into it.' }]],
]

/** The steps of a turn, as `TurnStep` in `programs.ts` describes them. */
export function usualTurn(prompt, system) {
  for (const [mark, stepsOf] of TURNS) {
    const match = mark.exec(prompt.trim()) ?? mark.exec(system)
    if (match) return stepsOf(match, prompt, system)
  }
  return [{ say: 'Done.' }]
}

// ── Definition and design ────────────────────────────────────────────────────────────────────────────────────────────

function changeSpec(request) {
  const spec = existsSync(`${SPECS}/SPEC.md`) ? readFileSync(`${SPECS}/SPEC.md`, 'utf8') : SPEC
  return [
    writeFile(`${SPECS}/SPEC.md`, `${spec}\n## Changes\n- ${request}\n`),
    { say: 'The SPEC says so now.' },
  ]
}

/** The prompt names files for marks only when the agent is to draw them itself, as ChatGPT can. */
function designIdentity(_, prompt) {
  const markFiles = [...new Set(prompt.match(/\.vask\/identity\/[abc]\/mark\.png/g))]
  const colorsOf = path => {
    const [, letter] = /([abc])\/mark\.png$/.exec(path)
    return IDENTITY.directions['abc'.indexOf(letter)].markColors
  }
  return [
    writeFile('.vask/identity/identity.json', IDENTITY),
    ...markFiles.map(path => ({ write: path, base64: picture(colorsOf(path)).toString('base64') })),
    { say: 'Three directions to choose from.' },
  ]
}

// ── Build ────────────────────────────────────────────────────────────────────────────────────────────────────────────

const TASK_TABLE_HEAD = [
  '| ID | Título | Área | Prioridade | Estimativa | Status | Depende de |',
  '|---|---|---|---|---|---|---|',
]

/** One task for each feature that the prompt lists. Tasks that an interrupted turn has left keep their numbers. */
function planPhase(_, prompt) {
  const [, list = ''] = /<features>\n([\s\S]*?)\n<\/features>/.exec(prompt) ?? []
  const features = [...list.matchAll(/^- (\S+) — ([^—\n]+)/gm)].map(([, slug, name]) => ({
    slug,
    name: name.trim(),
  }))
  const [, leftFiles = ''] = /left these task files: (.*)\. Review/.exec(prompt) ?? []
  // The prompt shows what a task looks like, with the first number that is free.
  let nextNumber = Number(/^id: (\d+)/m.exec(prompt)?.[1] ?? 1)

  const filesOf = ({ slug, name }) => {
    const folder = `.vask/tasks/feature-${slug}`
    const leftId = new RegExp(`${folder}/(\\d+)-`).exec(leftFiles)?.[1]
    const id = leftId ?? String(nextNumber++).padStart(3, '0')
    const table = [...TASK_TABLE_HEAD, `| ${id} | ${name} | backend | P0 | S | para implementar | |`]
    return [
      writeFile(`.vask/features/FEATURE-${slug}.md`, `# ${name}\n\nWhat it is for, and when it is done.\n`),
      writeFile(`${folder}/${id}-build-it.md`, taskFile(id, slug, name)),
      writeFile(`${folder}/README.md`, `${table.join('\n')}\n`),
    ]
  }
  return [...features.flatMap(filesOf), { say: 'The phase is prepared.' }]
}

const taskFile = (id, slug, name) => `---
id: ${id}
title: ${name}
status: para implementar
feature: ${slug}
area: backend
priority: P0
estimate: S
depends_on: []
feature_refs:
  - ".vask/features/FEATURE-${slug}.md#scope"
spec_refs:
  - ".vask/specs/SPEC.md#requirements"
design_refs: []
---

# ${id} — ${name}

## Objetivo
${name} works.

## Critérios de aceitação
- [ ] It works.
`

/**
 * The first task brings the whole product. Each one also writes a note of its own, so that it always changes something.
 */
function buildTask(number, title) {
  const missingCode = Object.entries(CODE).filter(([path]) => !existsSync(path))
  return [
    ...missingCode.map(([path, content]) => writeFile(path, content)),
    writeFile(`notes/vask-${Number(number)}.md`, `# ${title}\n`),
    { say: `It is built.\n\nCOMMIT: feat(book): ${title.toLowerCase()}` },
  ]
}

const fix = what => [
  // Where git has left conflicts, only its marks go: both sides stay.
  { run: "git diff --name-only --diff-filter=U | xargs -r sed -i -E '/^(<{7}|={7}|>{7})( |$)/d'" },
  writeFile('notes/fixes.md', `Fixed: ${what}.\n`),
  { say: `It is fixed.\n\nCOMMIT: fix(book): mend ${what}` },
]

// ── Checks, deployments and release ──────────────────────────────────────────────────────────────────────────────────

const review = () => ({
  summary: 'The product does what its features ask for.',
  requirements: FEATURES.features.map(({ name }) => ({
    feature: name,
    status: 'implemented',
    evidence: 'server.js:1',
  })),
  findings: [],
  suggestions: [{ title: 'Greet guests by name', file: 'server.js', line: 1, hint: 'It would be warmer.' }],
})

/** Takes every finding that the prompt lists for mended. */
const verdicts = prompt => ({
  summary: 'What was reported is gone.',
  verdicts: [...prompt.matchAll(/"id": "(P\d+)"/g)].map(([, id]) => ({
    id,
    status: 'resolved',
    evidence: null,
  })),
  findings: [],
  suggestions: [],
})

/** Why a test deployment has failed. */
const DIAGNOSIS = {
  summary: 'The server doesn’t listen where the deployment looks for it.',
  rootCause: 'The port is fixed in server.js.',
  confidence: 'high',
  evidence: ['server.js:1'],
  fixes: [
    {
      title: 'Read PORT',
      where: 'code',
      detail: 'Take it from the environment.',
      files: ['server.js'],
      patch: null,
      setup: null,
      commands: [],
    },
  ],
}

/** Believes the results of the scenarios, and says nothing of a requirement that none of them tries. */
function checkRequirements(prompt) {
  const listOf = tag =>
    JSON.parse(new RegExp(`<${tag}>\\n([\\s\\S]*?)\\n</${tag}>`).exec(prompt)?.[1] ?? '[]')
  const failures = listOf('results').filter(({ status }) => status === 'failed')
  const requirementChecks = listOf('requirements')
    .filter(({ scenarioIds }) => scenarioIds.length)
    .map(({ id, scenarioIds }) => {
      const failure = failures.find(scenario => scenarioIds.includes(scenario.id))
      return {
        requirementId: id,
        verified: !failure,
        evidence: scenarioIds,
        note: failure ? `${failure.id} failed` : '',
      }
    })
  return {
    summary: failures.length
      ? `${failures.length} of the scenarios failed.`
      : 'What the scenarios show holds.',
    requirementChecks,
  }
}

function releaseNotes(prompt) {
  const [, major, minor] = /<previous>v?(\d+)\.(\d+)/.exec(prompt) ?? []
  const version = major ? `v${major}.${Number(minor) + 1}.0` : 'v1.0.0'
  return { version, notes: ['Guests can sign the book.'] }
}
