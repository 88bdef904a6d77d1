import { useEffect, useState } from 'react';
import { systemClock } from '../../../shared/clock.ts';
import type { Language } from '../../../shared/values.ts';
import { useLive } from '../kit/live.ts';
import { formatRestScreenShortcut } from '../kit/restScreenShortcut.ts';
import { FootballScene } from './FootballScene.tsx';
import { PlaygroundWalkScene } from './PlaygroundWalkScene.tsx';
import { RestScreenProgramme } from './restScreenProgramme.ts';
import type { RestScreenView } from './restScreenQuery.ts';
import { loadScenery } from './scenery.ts';
import { restScenes } from './scenes.ts';

const restScreenTexts = {
  zh: {
    exit: '退出休息屏',
    exitShortcutHint: '再次按快捷键退出',
    exitButtonHint: '快捷键被其他程序占用了，请用这个按钮退出',
    shortcutAriaLabel: (label: string) => `退出休息屏快捷键：${label}`,
    notice: '仅用于休息陪伴，不是系统安全锁屏',
  },
  en: {
    exit: 'Exit rest screen',
    exitShortcutHint: 'Press the shortcut again to exit',
    exitButtonHint: 'The shortcut belongs to another program, so use this button',
    shortcutAriaLabel: (label: string) => `Exit rest screen shortcut: ${label}`,
    notice: 'For restful companionship only. This is not a secure system lock.',
  },
};

const timeOfDay = (now: number, language: Language) =>
  new Date(now).toLocaleTimeString(language === 'en' ? 'en-US' : 'zh-CN', {
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  });

export function RestScreenApp({ host, hasShortcut, language, sessionStartedAt, preferences }: RestScreenView) {
  const programme = useLive(
    () => new RestScreenProgramme({ clock: systemClock, startedAt: sessionStartedAt, preferences }),
  );
  const { scene, leaving, minute } = programme.state;
  const [isReady, setReady] = useState(false);
  useEffect(() => void loadScenery().then(() => setReady(true)), []);
  const texts = restScreenTexts[language];
  const { title, subtitle, extensionTitle } = restScenes[scene.sceneId];
  const { compact, display } = formatRestScreenShortcut();
  return (
    <main className="rest-screen" data-host={host} data-scene-id={scene.sceneId}>
      {[leaving, scene].map((shown) => {
        if (!shown) return null;
        const Scene = shown.sceneId === 'desktop-football' ? FootballScene : PlaygroundWalkScene;
        const isLeaving = shown !== scene;
        return (
          <div
            key={shown.cycleIndex}
            className="rest-scene"
            data-ready={isReady}
            data-leaving={isLeaving}
            aria-hidden={isLeaving}
          >
            <Scene
              host={host}
              language={language}
              elapsedMs={shown.sceneElapsedMs}
              isOnly={shown.isOnly}
              isStill={isLeaving}
            />
          </div>
        );
      })}
      <header>
        <time>{timeOfDay(minute * 60_000, language)}</time>
        <h1>{(host ? title : extensionTitle)[language]}</h1>
        {host && <p>{subtitle[language]}</p>}
      </header>
      <footer>
        <p>{texts.notice}</p>
        {host && (
          <div className="way-out">
            <span className="shortcut">
              {hasShortcut ? texts.exitShortcutHint : texts.exitButtonHint}{' '}
              {hasShortcut && <kbd aria-label={texts.shortcutAriaLabel(display)}>{compact}</kbd>}
            </span>
            <button type="button" onClick={() => void window.restScreen.exit()}>
              {texts.exit}
            </button>
          </div>
        )}
      </footer>
    </main>
  );
}
