// Waits for endpoints of the person's own.

import { z } from 'zod';

/** A model that an endpoint of the person's own lists. */
export const customListedModelSchema = z.object({
  id: z.string().min(1).max(256),
  context: z.int().positive().optional(),
  output: z.int().positive().optional(),
  /** The server says that it takes no chat turn. */
  notChat: z.literal(true).optional(),
});
export type CustomListedModel = z.infer<typeof customListedModelSchema>;

/** A certificate as the person reads it before approving it. */
export const customCertificateViewSchema = z.object({
  subject: z.string(),
  issuer: z.string(),
  fingerprint: z.string(),
  validFrom: z.string(),
  validTo: z.string(),
});
export const customCertificatesSchema = z.object({
  destination: z.string(),
  certificates: z.array(customCertificateViewSchema),
  suggestion: z.string().optional(),
});
export type CustomCertificateView = z.infer<typeof customCertificateViewSchema>;
export type CustomCertificates = z.infer<typeof customCertificatesSchema>;
