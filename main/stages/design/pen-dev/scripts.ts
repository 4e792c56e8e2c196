// Everything that is run inside Pen.dev, in its own scripting calls. What a script answers with is printed behind "PLOVIN:".

export const RESULT = 'PLOVIN:'

const answer = (value: string) => `Print(${JSON.stringify(RESULT)} + JSON.stringify(${value}));`

/** Only finds out whether the document answers. */
export const NOTHING = answer('true')

export interface Frame {
  id: string
  name: string
  width: number | null
  height: number | null
  /** The screen that it was drawn for. */
  screen: string | null
  /** A component. */
  reusable: boolean
}

export const TOP_FRAMES = `const frames = [];
Get(null, node => {
  if (node.type === "frame") {
    const { name, bounds, metadata, reusable } = node;
    const screen = metadata && metadata.screen;
    frames.push({
      id: String(node.id),
      name: typeof name === "string" ? name : "",
      width: Math.round(bounds.width),
      height: Math.round(bounds.height),
      screen: typeof screen === "string" ? screen : null,
      reusable: Boolean(reusable),
    });
  }
  return false;
});
${answer('frames')}`

export const COMPONENTS = `const names = [];
Get(null, node => {
  if (node.reusable) names.push(String(node.name || node.id));
});
${answer('names')}`

/** All but the nodes themselves: a whole document would be too much for one answer. */
export const OUTLINE = `const ids = [];
Get(null, node => {
  ids.push(node.id);
  return false;
});
const { variables, themes } = GetVariables();
${answer('{ ids, variables, themes }')}`

export const wholeNode = (id: unknown): string =>
  answer(`Get(${JSON.stringify(id)}, { includePathGeometry: true })`)

export const exportPng = (id: string, folder: string, scale: number): string =>
  `Export([${JSON.stringify(id)}], "png", ${JSON.stringify(folder)}, { scale: ${scale} });
${answer('true')}`

export interface LogoComponent {
  name: string
  /** `sha` tells what it was made from. */
  metadata: { type: string; variant: string; sha: string }
  paths: object[]
}

/**
 * Answers with the components' ids by their variants. One that is there already keeps its id, and its paths unless they
 * differ. The agent may have moved it into a frame of components.
 */
export const logoComponents = (
  components: readonly LogoComponent[],
  size: { width: number; height: number },
): string => `const size = ${JSON.stringify(size)};
const there = [];
Get(null, node => {
  if (node.reusable && node.metadata) there.push(node);
  return !(node.metadata && node.metadata.type === "plovin-screen");
});
const placed = {};
for (const { name, metadata, paths } of ${JSON.stringify(components)}) {
  const { type, variant, sha } = metadata;
  const old = there.find(node => node.metadata.type === type && node.metadata.variant === variant);
  if (old) {
    placed[variant] = old.id;
    if (old.metadata.sha === sha) continue;
    for (const child of Get(old.id, { depth: 1 }).children || []) Delete(child.id);
    Update(old.id, { ...size, metadata });
  } else {
    const { x, y } = FindEmptySpace({ ...size, direction: "top", padding: 80 });
    placed[variant] = Insert(null, { type: "frame", name, reusable: true, layout: "none", x, y, ...size, metadata });
  }
  for (const path of paths) Insert(placed[variant], path);
}
${answer('placed')}`
