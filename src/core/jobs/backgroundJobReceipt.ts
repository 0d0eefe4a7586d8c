/** The answer of a shell command that goes on as a background job. */
export function backgroundJobReceipt(jobId: string, outputSoFar?: string): string {
  const receipt = `Still running as background job ${jobId}; you will receive the result when it exits.`;
  return outputSoFar ? `${receipt} Output so far:\n${outputSoFar}` : receipt;
}
