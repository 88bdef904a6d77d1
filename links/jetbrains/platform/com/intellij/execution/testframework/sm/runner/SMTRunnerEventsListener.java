package com.intellij.execution.testframework.sm.runner;

public interface SMTRunnerEventsListener {
  void onTestingStarted(SMTestProxy.SMRootTestProxy tests);

  void onTestingFinished(SMTestProxy.SMRootTestProxy tests);
}
