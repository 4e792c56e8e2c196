// How an agent designs screens in Pen.dev when no test has planned anything else: one for each feature but the last, which
// it only sees when it is asked to close the gaps.

import { existsSync, readFileSync } from 'node:fs'

const SCREENS = '.vask/design/screens.json'
const WIDTH = 1440
const HEIGHT = 900
const APART = 160

const readJson = path => (existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : null)

/** A part of the prompt that holds JSON. */
const part = (prompt, tag) =>
  JSON.parse(new RegExp(`<${tag}>\\n([\\s\\S]*?)\\n</${tag}>`).exec(prompt)?.[1] ?? 'null')

/** The line that the prompt wants at the head of every script. */
const guardOf = prompt => /^ {2}(if \(GetVariables.*)$/m.exec(prompt)?.[1] ?? ''

const screenFor = ({ id, name, description }) => ({
  id,
  nodeId: `frame-${id}`,
  name,
  purpose: (description ?? '').slice(0, 40),
  features: [id],
})

export function drawScreens(_, prompt) {
  const features = part(prompt, 'features') ?? [{ id: 'home', name: 'Home' }]
  const current = readJson(SCREENS)
  const old = current?.screens ?? []
  const isOpen = ({ id }) => part(prompt, 'gaps')?.some(gap => [gap.feature, gap.featureId].includes(id))
  const asked = part(prompt, 'new')
  const first = features.slice(0, Math.max(1, features.length - 1))
  const added = asked
    ? [{ ...screenFor({ ...asked, id: `added-${old.length + 1}` }), features: asked.features }]
    : (current ? features.filter(isOpen) : first).map(screenFor)
  const screens = [...old, ...added]
  // Without anything to add, it was asked to change what is there.
  const again = added.length ? [] : (part(prompt, 'chosen') ?? old)
  return [
    { call: 'read_skill' },
    { call: 'execute', input: { input: `${guardOf(prompt)}\n${draw(added, old.length, again)}` } },
    ...filesFor(screens, { gaps: [], components: ['Button'] }),
    { say: added.length ? `${added.length} screens are drawn.` : 'The screens are drawn anew.' },
  ]
}

function draw(added, from, again) {
  const frames = added.map(({ id, nodeId, name, purpose }, at) => ({
    id: nodeId,
    type: 'frame',
    name,
    x: (from + at) * (WIDTH + APART),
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
    ...again.map(({ nodeId }) => `Update(${JSON.stringify(nodeId)}, { fill: "#EEF2FF" });`),
    'Print("done");',
  ].join('\n')
}

/** Takes each frame of the document for a screen. */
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
