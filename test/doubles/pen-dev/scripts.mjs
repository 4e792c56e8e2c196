// Runs the scripts in which agents and people change a document of Pen.dev. They have the functions of the real
// application that are used here; a script that fails leaves the document as it was. Nodes keep whatever properties
// they are given: none is checked, and no layout is worked out, so a node lies exactly where it says.

import { randomBytes } from 'node:crypto'
import { runInNewContext } from 'node:vm'

const LONGEST_MS = 20_000

/** A copy that holds nothing of the script's own world. */
const plain = value => (value === undefined ? undefined : JSON.parse(JSON.stringify(value)))

/**
 * Answers with what the script has printed (`text`), and with what is to be drawn: `exports` go into files, `shots`
 * into the answer that the agent gets.
 */
export function runScript(document, script) {
  const printed = []
  const exports = []
  const shots = []
  /** The document before its first change; undefined while there is none. */
  let before
  const prepareChange = () => {
    before ??= structuredClone(document)
  }

  const functions = {
    ...readingFunctions(document),
    ...changingFunctions(document, prepareChange),
    Export(ids, format, place, { scale = 1 } = {}) {
      for (const id of ids) exports.push({ node: plain(find(document, id).node), format, place, scale })
    },
    TakeScreenshot(ids) {
      for (const id of ids) shots.push(plain(find(document, id).node))
    },
    Print: text => void printed.push(String(text)),
  }
  try {
    runInNewContext(script, functions, { timeout: LONGEST_MS })
  } catch (error) {
    if (before) {
      for (const key of Object.keys(document)) delete document[key]
      Object.assign(document, before)
    }
    throw error
  }
  return { text: printed.join('\n'), exports, shots }
}

const readingFunctions = document => ({
  GetVariables: () => plain({ variables: document.variables ?? {}, themes: document.themes }),

  /**
   * `id` null stands for the whole document. Given a function, it shows that every node, and gives no answer; otherwise
   * it answers with a copy, which the options make shorter or fuller.
   */
  Get(id, visitorOrOptions = {}) {
    const node = id === null ? { type: 'document', children: document.children } : find(document, id).node
    if (typeof visitorOrOptions !== 'function') return copyOf(node, visitorOrOptions, document.variables)
    for (const each of id === null ? node.children : [node]) visit(each, visitorOrOptions)
  },

  /** Beside all that lies in the document. */
  FindEmptySpace({ width = 0, height = 0, direction = 'right', padding = 0 }) {
    const bounds = document.children.map(boundsOf)
    if (!bounds.length) return { x: 0, y: 0 }
    const left = Math.min(...bounds.map(({ x }) => x))
    const top = Math.min(...bounds.map(({ y }) => y))
    const right = Math.max(...bounds.map(each => each.x + each.width))
    const bottom = Math.max(...bounds.map(each => each.y + each.height))
    if (direction === 'left') return { x: left - width - padding, y: top }
    if (direction === 'top') return { x: left, y: top - height - padding }
    if (direction === 'bottom') return { x: left, y: bottom + padding }
    return { x: right + padding, y: top }
  },
})

const changingFunctions = (document, prepareChange) => ({
  SetVariables(variables) {
    prepareChange()
    document.variables = { ...document.variables, ...plain(variables) }
  },

  /** `parentId` null stands for the document itself. Answers the new node's id. */
  Insert(parentId, node) {
    prepareChange()
    const added = withIds(document, plain(node))
    const parent = parentId === null ? document : find(document, parentId).node
    parent.children = [...(parent.children ?? []), added]
    return added.id
  },

  /** A node never gets another id. */
  Update(id, properties) {
    prepareChange()
    const { id: _, ...changes } = plain(properties)
    Object.assign(find(document, id).node, changes)
  },

  Delete(id) {
    prepareChange()
    const { node, parent } = find(document, id)
    parent.children = parent.children.filter(child => child !== node)
  },
})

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

function hasNode(document, id) {
  try {
    return Boolean(find(document, id))
  } catch {
    return false
  }
}

/** Sizes may also be words, such as "fill_container": these count as 0. */
function boundsOf({ x, y, width, height }) {
  const number = value => (typeof value === 'number' ? value : 0)
  return { x: number(x), y: number(y), width: number(width), height: number(height) }
}

/** The visitor answers false when it doesn't want to see what is in the node. */
function visit(node, visitor) {
  // Scripts can read where a node lies, but it is no part of the document: copies don't have it.
  const shownNode = Object.defineProperty({ ...node }, 'bounds', { value: boundsOf(node) })
  if (visitor(shownNode) === false) return
  for (const child of node.children ?? []) visit(child, visitor)
}

/**
 * What is left out shows as "...": nodes deeper than `depth`, and the geometry of paths unless it is wanted. With
 * `resolveVariables`, a property such as "$primary" shows the variable's value.
 */
function copyOf(node, options, variables = {}) {
  const { depth = Infinity, resolveVariables, includePathGeometry } = options
  const copy = {}
  for (const [key, value] of Object.entries(node)) {
    const variable = resolveVariables && typeof value === 'string' && variables[value.slice(1)]
    if (key === 'children') {
      copy.children =
        depth > 0 ? value.map(child => copyOf(child, { ...options, depth: depth - 1 }, variables)) : '...'
    } else if (key === 'geometry' && !includePathGeometry) {
      copy.geometry = '...'
    } else {
      copy[key] = variable && value.startsWith('$') ? variable.value : plain(value)
    }
  }
  return copy
}

/** The node and all in it get ids, but for those that have brought one which is still free. */
function withIds(document, { id: wantedId, ...node }) {
  const id = wantedId && !hasNode(document, wantedId) ? wantedId : randomBytes(4).toString('hex')
  const children = node.children && { children: node.children.map(child => withIds(document, child)) }
  return { id, ...node, ...children }
}
