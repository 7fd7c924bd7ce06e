// The agent's skills. The folder is a task's, or "" for the person's own view.
import { queryOptions } from "@tanstack/react-query";
import { cache, refresh } from "./cache";
import { request } from "./request";
import type { SkillDetailResponse, SkillImportPreviewResponse, SkillImportResponse, SkillsResponse } from "./wire";

export type {
  AgentSkillView as Skill,
  SkillCandidateView as ImportCandidate,
  SkillDetailResponse as SkillDetail,
  SkillImportResponse as ImportResult,
  SkillSourceView as ImportSource,
} from "./wire";

const route = "/api/v1/agent/skills";

export const skillsQuery = (workspace: string) =>
  queryOptions({
    queryKey: ["skills", "list", workspace],
    queryFn: ({ signal }) =>
      request<SkillsResponse>(route, { params: { workspace }, signal, failure: () => "Could not load the skills." }),
    retry: false,
  });

export const skillQuery = (workspace: string, name: string) =>
  queryOptions({
    queryKey: ["skills", "detail", workspace, name],
    queryFn: ({ signal }) =>
      request<SkillDetailResponse>(`${route}/detail`, {
        params: { workspace, name },
        signal,
        failure: () => "Could not open the skill.",
      }),
    // The editor begins with this text, which must not be one from an earlier look.
    gcTime: 0,
    retry: false,
  });

export const importPreviewQuery = queryOptions({
  queryKey: ["skillImports"],
  queryFn: async ({ signal }) =>
    (await request<SkillImportPreviewResponse>(`${route}/import/preview`, { signal })).sources,
  retry: false,
});

async function change<Answer = void>(what: string, body: object) {
  const answer = await request<Answer>(`${route}/${what}`, {
    method: "POST",
    body,
    failure: () => "That did not work.",
  });
  await refresh("skills", "skillImports");
  return answer;
}

export const saveSkill = (workspace: string, name: string, content: string) =>
  change("save", { workspace, name, content });

export const createSkill = (name: string, description: string) => change("create", { name, description, body: "" });
export const removeSkill = (name: string) => change("delete", { name });
export const importSkills = (source: string, names: string[]) =>
  change<SkillImportResponse>("import", { source, names });

/** The lists show the new state at once; a failure is put right by loading them again. */
export async function toggleSkill(name: string, enabled: boolean) {
  cache.setQueriesData<SkillsResponse>(
    { queryKey: ["skills", "list"] },
    (list) =>
      list && { ...list, skills: list.skills.map((skill) => (skill.name === name ? { ...skill, enabled } : skill)) },
  );
  try {
    await change("toggle", { name, enabled });
  } catch (error) {
    await refresh("skills");
    throw error;
  }
}
