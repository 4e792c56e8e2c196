// How an agent designs the screens of a product when no test has planned anything else. It really draws them, with the
// MCP server that Pen.dev (or its stand-in) has, and writes the files that the stage asks for. Every screen looks
// alike: a bar, two texts and some boxes. It first leaves out the last feature, and draws that one's screen when it is
// asked to close the gaps.

import { existsSync, readFileSync } from 'node:fs'

const SCREENS = '.vask/design/screens.json'

/** Of a screen, and between two of them. */
const WIDTH = 1440
const HEIGHT = 900
const DISTANCE = 160

const readJson = path => (existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : null)

/** What the prompt has between <tag> and </tag>, which is JSON; null when it has no such part. */
const partOf = (prompt, tag) =>
  JSON.parse(new RegExp(`<${tag}>\\n([\\s\\S]*?)\\n</${tag}>`).exec(prompt)?.[1] ?? 'null')

/** The line that the prompt wants at the head of every script: it makes sure that the right document is open. */
const guardOf = prompt => /^ {2}(if \(GetVariables.*)$/m.exec(prompt)?.[1] ?? ''

const screenFor = ({ id, name, description }) => ({
  id,
  nodeId: `frame-${id}`,
  name,
  purpose: (description ?? '').slice(0, 40),
  features: [id],
})

/** Draws what the prompt asks for; where that adds no screen, it changes those that are there. */
export function drawScreens(_, prompt) {
  const inventory = readJson(SCREENS)
  const oldScreens = inventory?.screens ?? []
  const newScreens = screensToAdd(prompt, inventory)
  const changedScreens = newScreens.length ? [] : (partOf(prompt, 'chosen') ?? oldScreens)

  const script = drawingScript(newScreens, oldScreens.length, changedScreens)
  return [
    { call: 'read_skill' },
    { call: 'execute', input: { input: `${guardOf(prompt)}\n${script}` } },
    ...filesFor([...oldScreens, ...newScreens], { gaps: [], components: ['Button'] }),
    { say: newScreens.length ? `${newScreens.length} screens are drawn.` : 'The screens are drawn anew.' },
  ]
}

/** `inventory` is null at the first time. */
function screensToAdd(prompt, inventory) {
  const wantedScreen = partOf(prompt, 'new')
  if (wantedScreen) {
    const id = `added-${(inventory?.screens ?? []).length + 1}`
    return [{ ...screenFor({ ...wantedScreen, id }), features: wantedScreen.features }]
  }

  const features = partOf(prompt, 'features') ?? [{ id: 'home', name: 'Home' }]
  if (!inventory) return features.slice(0, Math.max(1, features.length - 1)).map(screenFor)

  const gaps = partOf(prompt, 'gaps') ?? []
  const isMissing = ({ id }) => gaps.some(gap => [gap.feature, gap.featureId].includes(id))
  return features.filter(isMissing).map(screenFor)
}

/** `oldCount`: how many screens there are already; the new ones go to their right. */
function drawingScript(newScreens, oldCount, changedScreens) {
  const frames = newScreens.map(({ id, nodeId, name, purpose }, index) => ({
    id: nodeId,
    type: 'frame',
    name,
    x: (oldCount + index) * (WIDTH + DISTANCE),
    y: 0,
    width: WIDTH,
    height: HEIGHT,
    clip: true,
    fill: '#FAFAF7',
    metadata: { type: 'plovin-screen', screen: id },
    children: [
      { type: 'frame', x: 0, y: 0, width: WIDTH, height: 72, fill: '#1D4ED8' },
      { type: 'text', content: name, x: 80, y: 140, fontSize: 56, fill: '#111827' },
      { type: 'text', content: purpose, x: 80, y: 230, fontSize: 28, fill: '#4B5563' },
      { type: 'frame', x: 80, y: 320, width: 800, height: 400, cornerRadius: 16, fill: '#FFFFFF' },
      { type: 'frame', x: 120, y: 360, width: 720, height: 64, cornerRadius: 8, fill: '#E5E7EB' },
      { type: 'frame', x: 120, y: 448, width: 720, height: 128, cornerRadius: 8, fill: '#E5E7EB' },
      { type: 'frame', x: 120, y: 616, width: 200, height: 64, cornerRadius: 8, fill: '#F97316' },
    ],
  }))
  return [
    'SetVariables({ primary: { type: "color", value: "#1D4ED8" } });',
    // A turn that is tried again finds what the first one has drawn.
    'const there = [];',
    'Get(null, node => { there.push(node.id); return false; });',
    `for (const frame of ${JSON.stringify(frames)}) if (!there.includes(frame.id)) Insert(null, frame);`,
    ...changedScreens.map(({ nodeId }) => `Update(${JSON.stringify(nodeId)}, { fill: "#EEF2FF" });`),
    'Print("done");',
  ].join('\n')
}

/** Takes each frame of a document that the user has brought for a screen. Components are no screens. */
export function importScreens() {
  const { children = [] } = readJson('.vask/design/design.pen') ?? {}
  const screens = children
    .filter(({ type, reusable }) => type === 'frame' && !reusable)
    .map(({ id, name }) => ({ id: name, nodeId: id, name, purpose: '', features: [] }))
  return [
    { call: 'read_skill' },
    ...filesFor(screens, { gaps: [], components: [] }),
    { say: `${screens.length} screens are imported.` },
  ]
}

/** The inventory of the screens, and the document about the design. */
function filesFor(screens, { gaps, components }) {
  const steps = screens.map(({ id }) => id)
  const flows = [{ id: 'first-visit', name: 'First visit', steps, features: [] }]
  const breakpoints = [{ name: 'desktop', width: WIDTH }]
  const inventory = { screens, flows, gaps, components, breakpoints }
  const rows = screens.map(({ name, purpose, nodeId }) => `| ${name} | ${purpose} | ${nodeId} |`)
  const design = [
    '---\nversion: alpha\nname: Guest book\ncolors:\n  primary: "#1D4ED8"\n---\n',
    '## Overview\n\nCalm pages that look like paper.\n',
    `## Screens\n\n| Name | Purpose | Frame |\n| --- | --- | --- |\n${rows.join('\n')}\n`,
  ]
  return [
    { write: SCREENS, content: `${JSON.stringify(inventory, null, 2)}\n` },
    { write: '.vask/specs/DESIGN.md', content: design.join('\n') },
  ]
}
