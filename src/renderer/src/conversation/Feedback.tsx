import { Button } from '../kit/Button.tsx';
import { formatErrorMessage } from '../kit/errorMessages.ts';
import { UiIcon } from '../kit/UiIcon.tsx';
import type { ConversationCenter } from './conversationCenter.ts';
import { useTexts } from './conversationCenterTexts.ts';

/** Problems of the history's storage, and the result of the last action. */
export function Feedback({ center }: { center: ConversationCenter }) {
  const texts = useTexts();
  const { storage, error, notice, loading, mutating } = center.state;
  const isLocked = storage?.state === 'locked';
  const canLeaveHistory = error?.code === 'HISTORY_WRITE_FAILED' && storage?.state === 'ready';
  const successes = { deleted: texts.deleteSuccess, cleared: texts.clearSuccess, exported: texts.exportSuccess };
  return (
    <div className="notices">
      {isLocked && (
        <div className="notice fair row">
          <p>
            <strong>{texts.lockedStatus}</strong>
            <br />
            {texts.lockedBody}
          </p>
          <div className="cluster">
            <Button
              className="small"
              busy={loading}
              disabled={loading}
              onClick={() => void center.setMode('encrypted')}
            >
              {texts.retryUnlock}
            </Button>
            <Button look="danger" className="small" disabled={center.isBusy} onClick={center.clearHistory}>
              {texts.clearHistory}
            </Button>
          </div>
        </div>
      )}
      <div role="alert">
        {error && (
          <div className="notice bad row">
            <p>
              {formatErrorMessage(error, texts.language)}
              {canLeaveHistory && ` ${texts.temporaryHint}`}
            </p>
            {canLeaveHistory && (
              <Button className="small" disabled={mutating} onClick={center.useTemporaryFallback}>
                {texts.useTemporary}
              </Button>
            )}
          </div>
        )}
      </div>
      <div role="status">
        {notice && (
          <p className="notice">
            <UiIcon name="check" size={16} />
            {successes[notice]}
          </p>
        )}
      </div>
    </div>
  );
}
