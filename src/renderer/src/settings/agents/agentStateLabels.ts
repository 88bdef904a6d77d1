/*
 * Holds the Chinese and English wording for the states of an agent: its activity, software,
 * integration, running instance and event flow. Each table is read by language first and by state
 * second, and they share one type that keeps both languages complete.
 */
import type {
  AgentActivity,
  AgentEventHealth,
  AgentInstanceState,
  AgentIntegrationState,
  AgentSoftwareAvailability,
} from '../../../../shared/agentRuntime.ts';
import type { Language } from '../../../../shared/values.ts';

/**
 * A state that is added to one of the unions does not compile until both languages have a text for
 * it.
 */
type Labels<State extends string> = Readonly<Record<Language, Readonly<Record<State, string>>>>;

export const agentActivityLabels: Labels<AgentActivity> = {
  zh: {
    needs_input: '需要你处理',
    blocked: '受阻',
    ready: '已就绪',
    running: '运行中',
    idle: '空闲',
  },
  en: {
    needs_input: 'Needs input',
    blocked: 'Blocked',
    ready: 'Ready',
    running: 'Running',
    idle: 'Idle',
  },
};

/**
 * About the software itself; whether the integration is set up is told by agentIntegrationLabels.
 * Both can apply to one target at once.
 */
export const agentAvailabilityLabels: Labels<AgentSoftwareAvailability> = {
  zh: {
    not_found: '软件未安装',
    detected: '软件已检测',
    multiple: '检测到多份',
    incompatible: '软件不兼容',
    policy_blocked: '受系统策略限制',
    unknown: '软件状态未知',
  },
  en: {
    not_found: 'Software not found',
    detected: 'Software detected',
    multiple: 'Multiple installs',
    incompatible: 'Software incompatible',
    policy_blocked: 'Blocked by policy',
    unknown: 'Software unknown',
  },
};

/**
 * Some wordings differ from the key: disabled is shown as paused and stale as a legacy
 * integration. The text for update_failed also tells the user that the old version is still there.
 */
export const agentIntegrationLabels: Labels<AgentIntegrationState> = {
  zh: {
    not_configured: '接入未安装',
    installed: '接入已安装',
    update_available: '接入可更新',
    updating: '正在更新',
    disabled: '接入已暂停',
    trust_required: '等待信任确认',
    restart_required: '需要重启客户端',
    active: '集成已激活',
    update_failed: '更新失败，旧版保留',
    newer_than_client: '接入版本比客户端新',
    stale: '旧接入',
    broken: '接入检查失败',
  },
  en: {
    not_configured: 'Integration not installed',
    installed: 'Integration installed',
    update_available: 'Integration update available',
    updating: 'Updating',
    disabled: 'Integration paused',
    trust_required: 'Trust required',
    restart_required: 'Client restart required',
    active: 'Integration active',
    update_failed: 'Update failed; old version kept',
    newer_than_client: 'Integration newer than client',
    stale: 'Legacy integration',
    broken: 'Integration check failed',
  },
};

/**
 * In Chinese, stopped reads the same as inactive in agentEventHealthLabels, so a change to one
 * wording should consider the other.
 */
export const agentInstanceLabels: Labels<AgentInstanceState> = {
  zh: {
    stopped: '实例未运行',
    starting: '实例启动中',
    online: '实例运行中',
    degraded: '实例降级',
    offline: '实例离线',
    conflict: '实例或端口冲突',
  },
  en: {
    stopped: 'Instance stopped',
    starting: 'Instance starting',
    online: 'Instance online',
    degraded: 'Instance degraded',
    offline: 'Instance offline',
    conflict: 'Instance or port conflict',
  },
};

/**
 * The text for never_seen says that no real event has come yet, which keeps it apart from silent,
 * where the channel has gone quiet.
 */
export const agentEventHealthLabels: Labels<AgentEventHealth> = {
  zh: {
    inactive: '实例未运行',
    never_seen: '尚未收到真实事件',
    healthy: '事件链路正常',
    delayed: '事件更新延迟',
    silent: '事件链路静默',
    protocol_error: '事件协议异常',
  },
  en: {
    inactive: 'Instance not running',
    never_seen: 'No real events yet',
    healthy: 'Event channel healthy',
    delayed: 'Events delayed',
    silent: 'Event channel silent',
    protocol_error: 'Event protocol error',
  },
};
