import './agentStatusPanel.css';
import type { AgentSurface } from '../../../../shared/agentRuntime.ts';
import type { AgentStatusPresentation, AgentStatusSource } from './agentStatus.ts';

const shownSources = 3;

/** Names the agents that a bubble is about, above its words. */
export function AgentStatusPanel({ presentation }: { presentation: AgentStatusPresentation }) {
  const { tone, sources, statusLabel, groupLabel } = presentation;
  const [only] = sources;
  const isGroup = sources.length > 1;
  const shown = sources.slice(0, shownSources);
  return (
    <div className="agent-status-presentation" data-agent-source-count={sources.length} data-agent-status-tone={tone}>
      <div className="agent-status-header">
        {isGroup && (
          <span className="agent-status-group">
            <span className="agent-status-stack">
              {shown.map(({ id, runtime, surface }) => (
                <IconBox key={id} className={`is-${runtime}`} surface={surface} />
              ))}
            </span>
            <strong>{groupLabel}</strong>
          </span>
        )}
        {!isGroup && only && <AgentSourceChip source={only} />}
        <span className={`agent-status-state is-${tone}`}>{statusLabel}</span>
      </div>
      {isGroup && (
        <ul className="agent-status-list">
          {shown.map((source) => (
            <li key={source.id}>
              <AgentSourceChip source={source} />
            </li>
          ))}
          {sources.length > shownSources && <li className="agent-status-more">+{sources.length - shownSources}</li>}
        </ul>
      )}
    </div>
  );
}

function AgentSourceChip({ source }: { source: AgentStatusSource }) {
  const { runtime, surface, confidence, label, sessionLabel } = source;
  return (
    <span
      className={`agent-status-source is-${runtime}`}
      data-agent-source-surface={surface}
      data-agent-source-confidence={confidence}
    >
      <IconBox surface={surface} />
      <span className="agent-status-name">
        {label}
        {sessionLabel && (
          <>
            {' · '}
            <span className="soft">{sessionLabel}</span>
          </>
        )}
      </span>
    </span>
  );
}

const IconBox = ({ surface, className = '' }: { surface: AgentSurface; className?: string }) => (
  <span className={`agent-status-source-icon ${className}`.trimEnd()}>
    <AgentSourceIcon surface={surface} />
  </span>
);

const terminal = 'M3.500 5h17v14h-17ZM7 9.500l2.700 2.500L7 14.500M12.500 15h4';
const otherSurface = 'M12 3.500a8.500 8.500 0 1 0 0 17 8.500 8.500 0 0 0 0-17ZM12 8.500v7M8.500 12h7';

/** SVG paths in a 24 x 24 view box. */
const surfaceIcons: Partial<Record<AgentSurface, string>> = {
  codex_app:
    'M3.500 4.500h17v15h-17ZM3.500 8.500h17M6.200 6.500h0M8.600 6.500h0M12 10.200q.6 3.200 3.800 3.800-3.200.6-3.800 3.800-.6-3.200-3.800-3.800 3.200-.6 3.800-3.800Z',
  codex_cli: terminal,
  dsh_headless: terminal,
  dsh_web:
    'M3.500 4.500h17v15h-17ZM3.500 8.500h17M12 10.700a1.300 1.300 0 1 0 0 2.600 1.300 1.300 0 0 0 0-2.600ZM8 14.700a1.300 1.300 0 1 0 0 2.600 1.300 1.300 0 0 0 0-2.600ZM16 14.700a1.300 1.300 0 1 0 0 2.600 1.300 1.300 0 0 0 0-2.600ZM11 13l-2.100 2M13 13l2.100 2',
};

function AgentSourceIcon({ surface }: { surface: AgentSurface }) {
  return (
    <svg
      width={16}
      height={16}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.8}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
      data-agent-source-icon={surface}
    >
      <path d={surfaceIcons[surface] ?? otherSurface} />
    </svg>
  );
}
