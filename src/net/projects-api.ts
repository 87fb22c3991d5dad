/** The user's projects, and one project's work orders and requirements. */

import { type ApiResult, requestMine } from './me-api'

export function projectsList(): Promise<ApiResult> {
  return requestMine('/me/projects')
}

export function projectDetail(projectId: string): Promise<ApiResult> {
  return requestMine(projectPath(projectId))
}

/** A project's id is its directory, slashes and all. */
export function projectPath(projectId: string): string {
  return `/me/projects/${encodeURIComponent(projectId)}`
}
