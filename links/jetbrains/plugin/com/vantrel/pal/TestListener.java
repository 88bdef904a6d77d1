package com.vantrel.pal;

import com.intellij.execution.testframework.sm.runner.SMTRunnerEventsAdapter;
import com.intellij.execution.testframework.sm.runner.SMTestProxy;

public final class TestListener extends SMTRunnerEventsAdapter {
  private final Sessions sessions = new Sessions();

  @Override
  public void onTestingStarted(SMTestProxy.SMRootTestProxy tests) {
    Pal.hears(pal -> pal.report("test.started", sessions.begin(tests)));
  }

  @Override
  public void onTestingFinished(SMTestProxy.SMRootTestProxy tests) {
    Pal.hears(pal -> pal.report("test" + outcome(tests), sessions.end(tests)));
  }

  private static String outcome(SMTestProxy.SMRootTestProxy tests) {
    if (tests.wasTerminated()) return ".cancelled";
    return tests.isDefect() ? ".failed" : ".succeeded";
  }
}
