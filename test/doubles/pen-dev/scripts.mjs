// What scripts can do in a document. One that fails leaves it as it was.

import { randomBytes } from 'node:crypto'
import { runInNewContext } from 'node:vm'

const LONGEST_MS = 20_000

const plain = value => (value === undefined ? undefined : JSON.parse(JSON.stringify(value)))
const number = value => (typeof value === 'number' ? value : 0)

const boundsOf = ({ x, y, width, height }) => ({
  x: number(x),
  y: number(y),
  width: number(width),
  height: number(height),
})

/** Answers with what was printed, and with the pictures and files that are to be made. */
export function runScript(document, input) {
  const printed = []
  const exports = []
  const shots = []
  let before
  const changing = () => {
    before ??= structuredClone(document)
  }
  const api = {
    GetVariables: () => plain({ variables: document.variables ?? {}, themes: document.themes }),
    SetVariables(variables) {
      changing()
      document.variables = { ...document.variables, ...plain(variables) }
    },
    Get(id, what = {}) {
      const node = id === null ? { type: 'document', children: document.children } : find(document, id).node
      if (typeof what !== 'function') return copyOf(node, what, document.variables)
      for (const each of id === null ? node.children : [node]) visit(each, what)
    },
    Insert(parentId, node) {
      changing()
      const added = withIds(document, plain(node))
      const parent = parentId === null ? document : find(document, parentId).node
      parent.children = [...(parent.children ?? []), added]
      return added.id
    },
    Update(id, properties) {
      changing()
      const { id: _, ...changes } = plain(properties)
      Object.assign(find(document, id).node, changes)
    },
    Delete(id) {
      changing()
      const { node, parent } = find(document, id)
      parent.children = parent.children.filter(child => child !== node)
    },
    FindEmptySpace({ width = 0, height = 0, direction = 'right', padding = 0 }) {
      const all = document.children.map(boundsOf)
      if (!all.length) return { x: 0, y: 0 }
      const left = Math.min(...all.map(({ x }) => x))
      const top = Math.min(...all.map(({ y }) => y))
      if (direction === 'left') return { x: left - width - padding, y: top }
      if (direction === 'top') return { x: left, y: top - height - padding }
      if (direction === 'bottom') return { x: left, y: Math.max(...all.map(b => b.y + b.height)) + padding }
      return { x: Math.max(...all.map(b => b.x + b.width)) + padding, y: top }
    },
    Export(ids, format, place, { scale = 1 } = {}) {
      for (const id of ids) exports.push({ node: plain(find(document, id).node), format, place, scale })
    },
    TakeScreenshot(ids) {
      for (const id of ids) shots.push(plain(find(document, id).node))
    },
    Print: text => void printed.push(String(text)),
  }
  try {
    runInNewContext(input, api, { timeout: LONGEST_MS })
  } catch (error) {
    if (before) {
      for (const key of Object.keys(document)) delete document[key]
      Object.assign(document, before)
    }
    throw error
  }
  return { text: printed.join('\n'), exports, shots }
}

function find(document, id) {
  const parents = [document]
  for (const parent of parents) {
    for (const node of parent.children ?? []) {
      if (node.id === id) return { node, parent }
      parents.push(node)
    }
  }
  throw new Error(`No node has the id ${JSON.stringify(id)}.`)
}

function visit(node, visitor) {
  // Scripts read where a node lies, but it is no part of the document.
  const seen = Object.defineProperty({ ...node }, 'bounds', { value: boundsOf(node) })
  if (visitor(seen) === false) return
  for (const child of node.children ?? []) visit(child, visitor)
}

function copyOf(node, { depth = Infinity, resolveVariables, includePathGeometry }, variables = {}) {
  const copy = {}
  for (const [key, value] of Object.entries(node)) {
    const variable = resolveVariables && typeof value === 'string' && variables[value.slice(1)]
    if (key === 'children') {
      copy.children =
        depth > 0
          ? value.map(child =>
              copyOf(child, { depth: depth - 1, resolveVariables, includePathGeometry }, variables),
            )
          : '...'
    } else if (key === 'geometry' && !includePathGeometry) {
      copy.geometry = '...'
    } else {
      copy[key] = variable && value.startsWith('$') ? variable.value : plain(value)
    }
  }
  return copy
}

function withIds(document, { id: given, ...node }) {
  const taken = id => {
    try {
      return Boolean(find(document, id))
    } catch {
      return false
    }
  }
  const id = given && !taken(given) ? given : randomBytes(4).toString('hex')
  const children = node.children && { children: node.children.map(child => withIds(document, child)) }
  return { id, ...node, ...children }
}
