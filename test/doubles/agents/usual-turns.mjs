// What an agent does when no test has planned anything else: what the prompts of the application's stages ask for, as far
// as it takes to carry the sample product to production. The first mark that is found decides.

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

const SPECS = '.vask/specs'

const file = (path, content) => ({
  write: path,
  content: typeof content === 'string' ? content : `${JSON.stringify(content, null, 2)}\n`,
})
const answer = value => ({ say: `Here it is.\n\n\`\`\`json\n${JSON.stringify(value, null, 2)}\n\`\`\`` })

const ask = { say: `One question first.\n\n\`\`\`plovin-questions\n${JSON.stringify(QUESTIONS)}\n\`\`\`` }

const spec = [file(`${SPECS}/SPEC.md`, SPEC), { say: 'The SPEC is written.' }]
const brainstorm = [file(`${SPECS}/brainstorm.md`, BRAINSTORM), { say: 'The brainstorm is written.' }]

const LOOK = { tool: { name: 'Glob', input: { pattern: '*' }, output: 'README.md' } }

/** A mark of the prompt or of the instructions, and the steps that it leads to. */
const TURNS = [
  [/Reply with exactly the text (\S+)/, ([, text]) => [{ say: text }]],

  [/^\/?vask[:-]start\b|`\/vask:start/, () => [ask]],
  [/^\/?vask[:-]spec\b|`\/vask:spec/, () => spec],
  [/^My answers:/, () => (existsSync(`${SPECS}/brainstorm.md`) ? spec : brainstorm)],
  [/^Change request for \.vask\/specs\/SPEC\.md: (.+)/, ([, text]) => changeSpec(text)],

  [/stage 02 — Features/, () => [file(`${SPECS}/features.json`, FEATURES), { say: 'Two features.' }]],
  [/stage 03 — Visual identity/, identity],
  [/stage 04 — Screen flow, in import mode/, importScreens],
  [/stage 04 — Screen flow/, drawScreens],
  [
    /stage 05 — Phase breakdown/,
    () => [file(`${SPECS}/build-plan.json`, BUILD_PLAN), { say: 'Two phases.' }],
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

  [/the reviewer of stage 07 \(Testing\)/, () => [LOOK, answer(review())]],
  [/^A test deployment of “/, () => [answer(DIAGNOSIS)]],
  [
    /as the agent of stage 08/,
    () => [answer({ reply: 'The deployment is as it should be.', kind: 'answer' })],
  ],
  [/as the planner of stage 09/, () => [answer(VALIDATION)]],
  [/as the verifier of stage 09/, (_, prompt) => [answer(checks(prompt))]],
  // The verifier of an earlier review in stage 07.
  [/\bverifier\b/, (_, prompt) => [LOOK, answer(verdicts(prompt))]],
  [/as the release-notes writer of stage 10/, (_, prompt) => [answer(releaseNotes(prompt))]],
  [/## The human said/, () => [{ say: 'I look into it.' }]],
]

export function usualTurn(prompt, system) {
  for (const [mark, steps] of TURNS) {
    const found = mark.exec(prompt.trim()) ?? mark.exec(system)
    if (found) return steps(found, prompt, system)
  }
  return [{ say: 'Done.' }]
}

function releaseNotes(prompt) {
  const [, major, minor] = /<previous>v?(\d+)\.(\d+)/.exec(prompt) ?? []
  const version = major ? `v${major}.${Number(minor) + 1}.0` : 'v1.0.0'
  return { version, notes: ['Guests can sign the book.'] }
}

function changeSpec(text) {
  const now = existsSync(`${SPECS}/SPEC.md`) ? readFileSync(`${SPECS}/SPEC.md`, 'utf8') : SPEC
  return [file(`${SPECS}/SPEC.md`, `${now}\n## Changes\n- ${text}\n`), { say: 'The SPEC says so now.' }]
}

/** ChatGPT draws the marks itself: its prompt names their files. */
function identity(_, prompt) {
  const marks = [...new Set(prompt.match(/\.vask\/identity\/[abc]\/mark\.png/g))]
  const colorsOf = path => IDENTITY.directions['abc'.indexOf(path.at(-10))].markColors
  return [
    file('.vask/identity/identity.json', IDENTITY),
    ...marks.map(path => ({ write: path, base64: picture(colorsOf(path)).toString('base64') })),
    { say: 'Three directions to choose from.' },
  ]
}

/** One task for each feature that the prompt lists. Those that an interrupted turn has left keep their numbers. */
function planPhase(_, prompt) {
  const [, list = ''] = /<features>\n([\s\S]*?)\n<\/features>/.exec(prompt) ?? []
  let next = Number(/^id: (\d+)/m.exec(prompt)?.[1] ?? 1)
  const [, left = ''] = /left these task files: (.*)\. Review/.exec(prompt) ?? []
  const features = [...list.matchAll(/^- (\S+) — ([^—\n]+)/gm)].map(([, slug, name]) => ({
    slug,
    name: name.trim(),
  }))
  return [
    ...features.flatMap(({ slug, name }) => {
      const folder = `.vask/tasks/feature-${slug}`
      const id = new RegExp(`${folder}/(\\d+)-`).exec(left)?.[1] ?? String(next++).padStart(3, '0')
      const head = [
        '| ID | Título | Área | Prioridade | Estimativa | Status | Depende de |',
        '|---|---|---|---|---|---|---|',
      ]
      return [
        file(`.vask/features/FEATURE-${slug}.md`, `# ${name}\n\nWhat it is for, and when it is done.\n`),
        file(`${folder}/${id}-build-it.md`, taskFile(id, slug, name)),
        file(
          `${folder}/README.md`,
          `${[...head, `| ${id} | ${name} | backend | P0 | S | para implementar | |`].join('\n')}\n`,
        ),
      ]
    }),
    { say: 'The phase is prepared.' },
  ]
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

/** The first task brings the application, each one a page of its own to tell of it. */
function buildTask(number, title) {
  const missing = Object.entries(CODE).filter(([path]) => !existsSync(path))
  const name = `vask-${Number(number)}`
  return [
    ...missing.map(([path, content]) => file(path, content)),
    file(`notes/${name}.md`, `# ${title}\n`),
    { say: `It is built.\n\nCOMMIT: feat(book): ${title.toLowerCase()}` },
  ]
}

const fix = what => [
  // Both sides of a conflict stay.
  { run: "git diff --name-only --diff-filter=U | xargs -r sed -i -E '/^(<{7}|={7}|>{7})( |$)/d'" },
  file('notes/fixes.md', `Fixed: ${what}.\n`),
  { say: `It is fixed.\n\nCOMMIT: fix(book): mend ${what}` },
]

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

/** The verifier says what the scenarios say, and nothing of a requirement that none of them tries. */
function checks(prompt) {
  const part = tag => JSON.parse(new RegExp(`<${tag}>\\n([\\s\\S]*?)\\n</${tag}>`).exec(prompt)?.[1] ?? '[]')
  const failed = part('results').filter(({ status }) => status === 'failed')
  return {
    summary: failed.length ? `${failed.length} of the scenarios failed.` : 'What the scenarios show holds.',
    requirementChecks: part('requirements')
      .filter(({ scenarioIds }) => scenarioIds.length)
      .map(({ id, scenarioIds }) => {
        const reason = failed.find(scenario => scenarioIds.includes(scenario.id))
        return {
          requirementId: id,
          verified: !reason,
          evidence: scenarioIds,
          note: reason ? `${reason.id} failed` : '',
        }
      }),
  }
}
