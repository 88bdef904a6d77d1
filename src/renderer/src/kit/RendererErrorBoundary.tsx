/*
 * Replaces its children with a panel in Chinese or English when rendering them throws. React calls
 * getDerivedStateFromError first, whose state makes render choose the panel, and componentDidCatch
 * afterwards for the log. Nothing sets failed back to false, so the panel stays until the page is
 * reloaded.
 */
import { Component, type CSSProperties, type ErrorInfo, type ReactNode } from 'react';

const errorBoundaryTexts = {
  pet: { zh: '桌宠界面出错了', en: 'The pet UI ran into a problem' },
  settings: { zh: '设置界面出错了', en: 'The settings UI ran into a problem' },
  chat: { zh: '对话中心出错了', en: 'The conversation center ran into a problem' },
  body: { zh: '界面遇到异常，重新加载通常可以恢复。', en: 'Something went wrong. Reloading usually fixes it.' },
  reload: { zh: '重新加载', en: 'Reload' },
};

interface RendererErrorBoundaryProps {
  scope: 'pet' | 'settings' | 'chat';
  children: ReactNode;
}

/** Shows a button to reload when rendering the page throws. */
export class RendererErrorBoundary extends Component<RendererErrorBoundaryProps, { failed: boolean }> {
  override state = { failed: false };

  /**
   * Runs while React is still rendering and so only returns the new state; side effects such as
   * logging belong in componentDidCatch.
   */
  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    console.error('[renderer] 界面异常：', error, componentStack);
  }

  override render() {
    if (!this.state.failed) return this.props.children;
    // Taken from the document, which needs no working React context. Only exactly 'en' gives
    // English; 'en-US' or a missing value gives Chinese.
    const language = document.documentElement.lang === 'en' ? 'en' : 'zh';
    return (
      <div role="alert" style={panel}>
        <strong style={{ fontSize: 15 }}>{errorBoundaryTexts[this.props.scope][language]}</strong>
        <span>{errorBoundaryTexts.body[language]}</span>
        <button type="button" style={button} onClick={() => location.reload()}>
          {errorBoundaryTexts.reload[language]}
        </button>
      </div>
    );
  }
}

// Inline styles, since the style sheet may be what failed.
const panel: CSSProperties = {
  position: 'fixed',
  inset: '50% 12px auto',
  transform: 'translateY(-50%)',
  display: 'grid',
  justifyItems: 'start',
  gap: 8,
  maxWidth: 420,
  margin: '0 auto',
  padding: '16px 18px',
  border: '1px solid #ecdfcc',
  borderRadius: 16,
  background: '#fffdf8',
  color: '#173f49',
  font: '13px/1.6 system-ui, sans-serif',
};
/**
 * Browsers give buttons a font of their own, hence the inherit.
 */
const button: CSSProperties = {
  padding: '7px 16px',
  border: 0,
  borderRadius: 999,
  background: '#22756a',
  color: '#ffffff',
  font: 'inherit',
  cursor: 'pointer',
};
