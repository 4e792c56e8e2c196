import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'

const renderer = join(import.meta.dirname, '..', '..')
const OF_OTHERS = /composes: ([\w -]+) from "([^"]+)"/g

/**
 * `composes` puts a copy of the other file into the style sheet of each screen. A screen that is opened later would then
 * take the looks back that an earlier one has given to the same parts of the kit.
 */
test('what screens compose from the kit lies in a layer, or styles nothing but what is composed', () => {
  const composed = new Map<string, Set<string>>()
  for (const name of readdirSync(renderer, { recursive: true, encoding: 'utf8' })) {
    if (!name.endsWith('.module.css')) continue
    const file = join(renderer, name)
    for (const [, classes, from] of readFileSync(file, 'utf8').matchAll(OF_OTHERS)) {
      const source = join(dirname(file), from!)
      if (!source.startsWith(import.meta.dirname)) continue
      const known = composed.get(source) ?? composed.set(source, new Set()).get(source)!
      for (const each of classes!.split(' ')) known.add(each)
    }
  }
  expect(composed.size).toBeGreaterThan(1)
  const late = [...composed].flatMap(([source, classes]) => {
    const styles = readFileSync(source, 'utf8')
    if (/^@layer \w+ \{/m.test(styles)) return []
    const own = [...styles.matchAll(/^\.([\w-]+)/gm)].map(([, name]) => name!)
    return own.filter(name => !classes.has(name)).map(name => `${source.slice(renderer.length)} .${name}`)
  })
  expect(late).toEqual([])
})
