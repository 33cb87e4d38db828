/*
 * Declares the suite tables that several source files define. Those files include this header as
 * well, because a `const` object at namespace scope is private to its file unless an `extern`
 * declaration comes before it.
 */
#pragma once

#include "host/HostSuites.h"

namespace host {

extern const QPixSuite kQPixSuite;
extern const QPix2Suite kQPix2Suite;
extern const QPixCreatorSuite kQPixCreatorSuite;
extern const QPixCreator2Suite kQPixCreator2Suite;
extern const QPixCacheSuite kQPixCacheSuite;
extern const MediaAcceleratorSuite kMediaAcceleratorSuite;
extern const LegacySuite kLegacySuite;
extern const ImporterFileManagerSuite kImporterFileManagerSuite;
extern const ErrorSuite kErrorSuite;
extern const ImporterErrorReportingSuite kImporterErrorReportingSuite;
extern const ImporterUsageReportingSuite kImporterUsageReportingSuite;
extern const StringSuite kStringSuite;
extern const RenderInvocationSuite kRenderInvocationSuite;
extern const SequenceInfoSuite kSequenceInfoSuite;

} // namespace host
