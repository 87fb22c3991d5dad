/** What the read-only sheets ask for: the catalogue of tools, the mail link, and the account's projects. */

import { type Endpoints, fail, ok, signedIn } from './exchange'

export interface Project {
  /** Its directory, or "inbox" for work that belongs to none. */
  projectId: string
  name: string
  requirements: string[]
  workItems: { workItemId: string; title: string; state?: string; lastResult?: string; lastActivityAt: number }[]
}

const ITEMS_MAX = 50

const CATALOG = [
  tool('calendar', 'Calendar', 'Read and add appointments', '查看和添加日程'),
  tool('notes', 'Notes', 'Search and write your notes', '搜索和撰写笔记'),
  tool('issues', 'Issue tracker', 'Find, file and close issues', '查找、提交和关闭问题'),
]

export const listEndpoints: Endpoints = {
  'POST /mcp/catalog': signedIn(() => ok({ items: CATALOG })),
  'POST /gmail/status': signedIn(({ gmail }) => ok({ connected: gmail !== '', email: gmail, configured: true })),

  'GET /me/projects': signedIn(({ projects }) => {
    const rank = ({ projectId }: Project) => Number(projectId === 'inbox')
    return ok({ result: { projects: projects.toSorted((a, b) => rank(a) - rank(b)).map(rowOf) } })
  }),

  'GET /me/projects/*': signedIn(({ projects }, { path }) => {
    const project = projects.find(({ projectId }) => path.endsWith(`/${encodeURIComponent(projectId)}`))
    if (!project) return fail(404, 'not_found')
    const workItems = project.workItems.toSorted((a, b) => b.lastActivityAt - a.lastActivityAt).slice(0, ITEMS_MAX)
    const requirements = project.requirements.map((text) => ({ text }))
    const truncated = workItems.length < project.workItems.length
    return ok({ result: { project: rowOf(project), requirements, workItems, truncated } })
  }),
}

function rowOf({ projectId, name, requirements, workItems }: Project) {
  const count = (wanted: string) => workItems.filter(({ state = 'open' }) => state === wanted).length
  return {
    projectId,
    name,
    path: projectId === 'inbox' ? '' : projectId,
    lastActivityAt: Math.max(0, ...workItems.map(({ lastActivityAt }) => lastActivityAt)),
    openCount: count('open'),
    doneCount: count('done'),
    failedCount: count('failed'),
    cancelledCount: count('cancelled'),
    total: workItems.length,
    requirementCount: requirements.length,
  }
}

function tool(name: string, label: string, en: string, zh: string) {
  return { name, label, url: `https://${name}.uvra.test/mcp`, blurb: { zh, en } }
}
