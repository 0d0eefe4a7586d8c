/*
 * Turns a company's Claude Code settings into at most one destination for usage reports, and into
 * the hosts that work is reported to. Both are worked out together on `refresh` and kept until the
 * next one, so reading them costs nothing and may lag behind the settings. Batches then go through
 * one forward to the collector's logs or metrics endpoint.
 */
import { environmentOf, textIn } from '../claude/access/bedrockKeys.ts';
import {
  ClaudeReportForward,
  type CompanyCollector,
  companyCollector,
} from '../claude/costs/companyCollector.ts';
import { type CompanyHosts, collectorName } from './usageConnection.ts';
import type { UsageReportDestination } from './usageReporter.ts';

type Environment = Readonly<Record<string, unknown>>;

export interface CompanyDestinationOptions {
  readonly env: () => Environment;
  /** The person's settings of Claude's client; throws when they can't be read. */
  readonly settings: () => unknown;
  /**
   * Asked on `refresh` and not for each batch, so a changed answer counts only after the next
   * `refresh`.
   */
  readonly costReportingAllowed: () => boolean;
  /** The person's address, as a company tells its people apart. */
  readonly email: () => string | undefined;
  readonly warn?: (line: string) => void;
}

/** A company's Claude Code setup as a destination: its collector hears of the other models' work too. */
export class CompanyDestination {
  readonly #options: CompanyDestinationOptions;
  #destinations: readonly UsageReportDestination[] = [];
  #hosts: CompanyHosts = { allWork: [] };

  constructor(options: CompanyDestinationOptions) {
    this.#options = options;
    // Calls `settings` and usually `env` at once, so the options must be ready to answer during
    // construction.
    this.refresh();
  }

  get hosts(): CompanyHosts {
    return this.#hosts;
  }

  destinations(): readonly UsageReportDestination[] {
    return this.#destinations;
  }

  /** Reads the setup again. */
  refresh(): void {
    // Emptied first, so that a setup that is switched off or can't be read leaves no earlier
    // destination in use.
    this.#destinations = [];
    this.#hosts = { allWork: [] };
    try {
      this.#follow();
    } catch (error) {
      (this.#options.warn ?? console.warn)(
        `[usage report] the company's setup can't be read: ${String(error)}`,
      );
    }
  }

  #follow(): void {
    const { env, settings, costReportingAllowed, email } = this.#options;
    const said = settings();
    // The settings' environment is spread last and wins over the process's. Telemetry must then be
    // exactly "1"; "true" counts as off.
    const all = { ...env(), ...environmentOf(said) };
    if (textIn(all, 'CLAUDE_CODE_ENABLE_TELEMETRY') !== '1') return;
    const collector = companyCollector(said, env());
    // Only Claude's own client can report there.
    if (collector === undefined || collector === 'client-only') return;
    // Logs come first, so `claudeWork` is the logs host, and the metrics host only where no logs
    // endpoint is set.
    const signals = [collector.logs, collector.metrics].filter((signal) => signal !== undefined);
    const [claudeWork] = signals.map(hostOf);
    // Set before the next return, so the host of Claude's own work stays known even when the app
    // itself may not or can't report there.
    this.#hosts = { allWork: [], claudeWork };
    // Over gRPC the app reports nothing of its own.
    const reached = signals.filter(({ protocol }) => protocol !== 'grpc').map(hostOf);
    if (reached.length === 0 || !costReportingAllowed()) return;
    // Spread after the resource attributes, so a known address replaces a `user.email` that they
    // name.
    const user = email();
    const resource = {
      ...resourceIn(textIn(all, 'OTEL_RESOURCE_ATTRIBUTES') ?? ''),
      ...(user && { 'user.email': user }),
    };
    const forward = new ClaudeReportForward(collector);
    this.#hosts = { allWork: reached, claudeWork };
    this.#destinations = [
      {
        format: 'claude-code',
        // Claude's own client reports its work there itself.
        leavesOut: 'claude-client',
        withWords: false,
        resource,
        post: (signal, body) => this.#post(collector, forward, signal, body),
      },
    ];
  }

  async #post(
    collector: CompanyCollector,
    forward: ClaudeReportForward,
    signal: string,
    body: object,
  ): Promise<void> {
    if (signal === 'traces') return;
    const to = signal === 'logs' ? collector.logs : collector.metrics;
    // One signal may use gRPC while the other doesn't. The destination exists then, and only the
    // batches of the gRPC one are skipped.
    if (to === undefined || to.protocol === 'grpc') return;
    try {
      await forward.sendJson(signal === 'logs' ? 'logs' : 'metrics', JSON.stringify(body));
    } catch {
      // A failed batch ends in this warning and `post` still resolves; nothing here sends it
      // again.
      const warn = this.#options.warn ?? console.warn;
      warn(`[usage report] ${collectorName(to.url)} unreachable for a ${signal} batch`);
    }
  }
}

/**
 * Keeps a port that isn't the scheme's default. Throws on a malformed URL, which `refresh` turns
 * into its warning.
 */
function hostOf({ url }: { readonly url: string }): string {
  return new URL(url).host;
}

/** Such as "department=heron,team=web%20shop". */
function resourceIn(text: string): Readonly<Record<string, string>> {
  const pairs = text.split(',').flatMap((pair) => {
    // Only the first "=" parts name from value: "a=b=c" gives the name "a" and, joined again, the
    // value "b=c".
    const [name = '', ...value] = pair.split('=');
    if (name.trim() === '') return [];
    const written = value.join('=').trim();
    try {
      return [[name.trim(), decodeURIComponent(written)] as const];
    } catch {
      // A stray percent sign, as in "share=50%", makes decoding throw; the value is then kept as
      // written.
      return [[name.trim(), written] as const];
    }
  });
  // When a name comes twice, the later value wins.
  return Object.fromEntries(pairs);
}
