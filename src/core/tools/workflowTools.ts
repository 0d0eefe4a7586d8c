/*
 * Declares two crewmate tools for workflow runs: one reads a run or a job's log, the other looks
 * into or saves what a run left behind. Each pairs a zod schema, which holds the limits on what
 * may be asked, with a bind that picks its handler from what it is given and hands the request on
 * unchanged.
 */
import { z } from 'zod';
import { crewmateTool } from './crewmateTool.ts';

/**
 * Feeds both the check on limit and the words that describe it, so that the two can't differ.
 */
const MOST_LOG_LINES = 500;

/**
 * One message serves both checks: 1.5 fails the first and 0 the second, and both are answered with
 * the same words.
 */
function id(name: string) {
  const misfit = `${name} must be an integer`;
  return z.int(misfit).min(1, misfit);
}

export const READ_WORKFLOW_TOOL = crewmateTool({
  name: 'read_workflow',
  label: 'Read workflow',
  description:
    'Reads a workflow run of the project on its code host: its jobs and how they ended, or with a job the end of its log.',
  parameters: z.object({
    runId: id('runId').describe('The run.'),
    jobId: id('jobId').optional().describe('One of its jobs, whose log to read.'),
    limit: id('limit')
      .max(MOST_LOG_LINES)
      .optional()
      .describe(`How many lines of the log, at most ${MOST_LOG_LINES}.`),
  }),
  // Yields undefined instead of a function where no onReadWorkflow was given.
  bind: ({ onReadWorkflow }) => onReadWorkflow && ((request, call) => onReadWorkflow(request, call)),
});

export const DOWNLOAD_ARTIFACT_TOOL = crewmateTool({
  name: 'download_artifact',
  label: 'Download artifact',
  description:
    "Looks into what a workflow run left behind: lists its files, saves some of them as an archive in your working copy, or a single one into your task's evidence folder. With none of these fields it saves the whole archive.",
  parameters: z.object({
    runId: id('runId').describe('The run.'),
    artifactId: id('artifactId').describe('What it left behind, by its id.'),
    list: z.boolean().optional().describe('True to list its files.'),
    files: z
      .array(z.string().min(1))
      .min(1)
      .optional()
      .describe('The paths of files and folders inside it to save as an archive.'),
    file: z
      .string()
      .min(1)
      .optional()
      .describe('The path of one file inside it to save as evidence. Goes without files.'),
  }),
  bind: ({ onDownloadArtifact }) =>
    onDownloadArtifact && ((request, call) => onDownloadArtifact(request, call)),
});
