/*
 * Runs `placeLogo` against a double of Pen.dev that has a real design file open, and checks the
 * nodes that end up in the document. The single test is one sequence: every call works on the
 * document that the calls before it have left, so its steps can't be reordered or split. The spied
 * `execute` shows in addition when no script was run.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { installPenDev } from '../../../../../test/doubles/pen-dev'
import { testTools } from '../../../../integrations/for-tests'
import { placeLogo } from './place'

const svg = (fill: string, size = '0 0 256 128') =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${size}"><path fill="${fill}" d="M0 0H9V9Z"/><path fill="${fill}" fill-rule="evenodd" d="M1 1H2V2Z"/></svg>`

async function openPen() {
  const { folder } = testTools()
  const installed = installPenDev(folder)
  onTestFinished(() => installed.close())
  const file = join(folder, 'design.pen')
  mkdirSync(dirname(file), { recursive: true })
  // The file has to be there before the process below is started with its path. Its one frame,
  // "home", comes first among the nodes, which is why the test skips the first entry.
  writeFileSync(
    file,
    JSON.stringify({ children: [{ id: 'home', type: 'frame', x: 0, y: 0, width: 9, height: 9 }] }),
  )
  spawn(join(folder, 'Pen/pen'), [file], { stdio: 'ignore' })
  // The process starts in the background, so this retries until the double can show a document.
  await vi.waitFor(() => installed.shown())
  const execute = vi.fn(async (script: string) => {
    const { text } = await installed.change(script)
    return JSON.parse(text.replace('PLOVIN:', ''))
  })
  // Reads the document anew on each call, so that states before and after a step can be compared.
  const nodes = async () => (await installed.shown()).document.children
  return { pen: { execute }, execute, change: installed.change, nodes }
}

test('a logo is placed once, and keeps its component when it changes', async () => {
  const { pen, execute, change, nodes } = await openPen()
  const placed = await placeLogo(pen, svg('#1D4ED8'), svg('#FFF'))
  const [, color, inverse] = await nodes()
  expect(placed).toEqual({ color: color?.id, inverse: inverse?.id, width: 80, height: 40 })
  expect(color).toMatchObject({ name: 'Logo', reusable: true, layout: 'none', width: 80, height: 40 })
  expect(inverse?.name).toBe('Logo · Inverse')
  const shape = { type: 'path', width: 80, height: 40, viewBox: [0, 0, 256, 128], fill: '#1D4ED8' }
  expect(color?.children).toMatchObject([
    { ...shape, name: 'Logo shape 1', geometry: 'M0 0H9V9Z' },
    { ...shape, name: 'Logo shape 2', fillRule: 'evenodd' },
  ])

  // As the agent may do.
  await change(`const { id, ...logo } = Get(${JSON.stringify(color?.id)}, { includePathGeometry: true });
    Delete(id);
    Insert(null, { type: "frame", name: "Components", children: [{ id, ...logo }] });`)
  // The color logo now sits inside a frame. Placing the same logos again must find it there and
  // change nothing at all.
  const before = await nodes()
  expect(await placeLogo(pen, svg('#1D4ED8'), svg('#FFF'))).toEqual(placed)
  expect(await nodes()).toEqual(before)

  // Another logo under the same id, now square: 40 * 9 / 9 = 40 wide.
  const square = await placeLogo(pen, svg('#065F46', '0 0 9 9'), null)
  expect(square).toEqual({ color: color?.id, inverse: null, width: 40, height: 40 })
  // After the move the inverse is the second node, and the new frame with the color logo the
  // third.
  const [, untouched, { children: [changed] = [] } = {}] = await nodes()
  expect(changed).toMatchObject({ width: 40, children: [{ fill: '#065F46' }, { fill: '#065F46' }] })
  // Passing null for the inverse gives null in the result, but doesn't remove the component.
  expect(untouched).toEqual(inverse)

  // Forgets the earlier calls, so that the check below is about the refused logo alone. "navy" is
  // no color that `logoShapes` reads.
  execute.mockClear()
  expect(await placeLogo(pen, svg('navy'), null)).toBe(null)
  expect(execute).not.toHaveBeenCalled()
  expect(await placeLogo(pen, svg('#000'), svg('navy'))).toMatchObject({ inverse: null })
})
